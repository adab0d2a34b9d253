// How these pages get their session: from the link that the application opens, or from another
// tab of this browser.
import { SignedOut } from "./request";
import { signIn } from "./browser";
import { linkOf, ownPage } from "./route";
import { refresh, show } from "./store";

// The link's token leaves the address before anything else happens, so that nobody finds it in
// the history. `here` is the page that the user was on.
export async function enter(here = "#/") {
  const launch = new URLSearchParams(location.hash.slice(1));
  const token = launch.get("launch");
  const selection = launch.get("selection");
  if (token) history.replaceState(null, "", selection ? linkOf(selection) : here);
  try {
    await signIn(token);
    if (location.pathname === "/sign-in") {
      const page = ownPage(new URLSearchParams(location.search).get("returnTo"));
      return location.replace(page ? page + (token ? "" : location.hash) : "/");
    }
    const [what, id] = selection?.split(":") ?? [];
    if (what === "studio") return location.replace("/project/" + id);
  } catch (error) {
    if (error instanceof SignedOut) return show({ signedOut: true, ...(token && { refused: true }) });
  }
  show({ signedOut: false, refused: false });
  refresh();
}

// A link may also be opened in the very tab that shows these pages.
export function followLinks() {
  addEventListener("hashchange", ({ oldURL }) => {
    if (location.hash.startsWith("#launch=")) enter(new URL(oldURL).hash || undefined);
  });
}
