import { createRoot } from "react-dom/client";
import { App } from "./app";
import { go, linkOf } from "./backend/route";
import { enter, followLinks } from "./backend/session";
import { refresh, show } from "./backend/store";
import "./style.css";
import { inWindow } from "./backend/window";

const detail = (event: Event) => (event as CustomEvent<string>).detail;
addEventListener("select-project", (event) => go(linkOf(detail(event))));
addEventListener("operation-error", (event) => show({ failure: detail(event) }));

if (inWindow) refresh();
else {
  followLinks();
  await enter();
}
createRoot(document.getElementById("page")!).render(<App />);
