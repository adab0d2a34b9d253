// Where the user is, as the part of the address behind "#": the window and the browser have
// the same pages under different addresses.
import { useSyncExternalStore } from "react";

export type Tab = "connect" | "settings" | "backup" | "move" | "history" | "delete";

export type Route =
  | { page: "projects" }
  | { page: "new" }
  | { page: "application" }
  | { page: "assistants" }
  | { page: "restore" }
  | { page: "project"; id: string; tab: Tab; field?: string }; // a setting to begin with

const tabs: Tab[] = ["connect", "settings", "backup", "move", "history", "delete"];

export function parse(hash: string): Route {
  const [page, id, tab, field] = hash.replace(/^#\/?/, "").split("/");
  if (page === "new" || page === "application" || page === "assistants" || page === "restore")
    return { page };
  if (page === "project" && id)
    return { page, id, tab: tabs.find((known) => known === tab) ?? "connect", field };
  return { page: "projects" };
}

export const linkTo = (id: string, tab: Tab = "connect") =>
  `#/project/${id}` + (tab === "connect" ? "" : "/" + tab);

// The application asks for "new", "view:ID", "edit:ID" or "delete:ID".
export function linkOf(selection: string) {
  const [what = "", id] = selection.split(":");
  if (!id) return what === "new" ? "#/new" : "#/";
  return linkTo(id, what === "edit" ? "settings" : what === "delete" ? "delete" : "connect");
}

export const go = (link: string) => void (location.hash = link);

// Nobody wants to go back to where he is now.
export const goOn = (link: string) => location.replace(link);

const subscribe = (reader: () => void) => {
  addEventListener("hashchange", reader);
  return () => removeEventListener("hashchange", reader);
};
export const useRoute = () => parse(useSyncExternalStore(subscribe, () => location.hash));

// The page to return to after the sign-in, if it is one of this site. Another site's link must not lead on to
// what isn't a page, such as a project's functions.
export function ownPage(address: string | null) {
  if (!address || !/^\/(?![/\\])/.test(address)) return null;
  const { origin, pathname, href } = new URL(address, location.origin);
  const isPage = !/^\/(sign-in$|api\/(?!admin\/v1\/mcp\/notebooks\/))/.test(pathname);
  return origin === location.origin && isPage ? href : null;
}
