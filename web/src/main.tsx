import { createRoot } from "react-dom/client";
import { App } from "./app";
import { SignedOut } from "./backend";
import { signIn } from "./browser";
import { go, linkOf, ownPage } from "./route";
import { refresh, show } from "./store";
import "./style.css";
import { inWindow } from "./window";

const detail = (event: Event) => (event as CustomEvent<string>).detail;
addEventListener("select-project", (event) => go(linkOf(detail(event))));
addEventListener("operation-error", (event) => show({ failure: detail(event) }));

// The browser comes with a token behind "#", which nobody shall find in its history.
async function enter() {
  if (inWindow) return;
  const launch = new URLSearchParams(location.hash.slice(1));
  const token = launch.get("launch");
  if (token) history.replaceState(null, "", linkOf(launch.get("selection") ?? ""));
  try {
    await signIn(token);
  } catch (error) {
    show(error instanceof SignedOut ? { signedOut: true } : { trouble: (error as Error).message });
    return token !== null;
  }
  if (location.pathname === "/sign-in")
    location.replace(ownPage(new URLSearchParams(location.search).get("returnTo")) ?? "/");
}

const refused = Boolean(await enter());
createRoot(document.getElementById("page")!).render(<App refused={refused} />);
refresh();
