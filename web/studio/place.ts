// Where the user is in the Studio: "#/tables/public/films" is the section "tables" with the path
// ["public", "films"].
import { useSyncExternalStore } from "react";

export interface SectionProps {
  path: string[]; // behind the section's name
}

export const project = location.pathname.split("/")[2] ?? "";

export const link = (...path: string[]) => "#/" + path.map(encodeURIComponent).join("/");

const subscribe = (reader: () => void) => {
  addEventListener("hashchange", reader);
  return () => removeEventListener("hashchange", reader);
};

// Leads on at once. Dialogs that have done their work don't take it for the browser's Back.
export function go(link: string) {
  history.pushState(null, "", link);
  dispatchEvent(new HashChangeEvent("hashchange"));
}

// The same from a place that nobody wants to go back to.
export function replace(link: string) {
  history.replaceState(null, "", link);
  dispatchEvent(new HashChangeEvent("hashchange"));
}

const decode = (part: string) => {
  try {
    return decodeURIComponent(part);
  } catch {
    return part; // typed by somebody
  }
};

export const usePlace = () =>
  useSyncExternalStore(subscribe, () => location.hash)
    .replace(/^#\/?/, "")
    .split("/")
    .map(decode);
