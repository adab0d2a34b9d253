import { createRoot } from "react-dom/client";
import { App } from "./app";
import { go, linkOf } from "../shared/backend/route";
import { enter, followLinks } from "../shared/backend/session";
import { refresh, show } from "../shared/backend/store";
import "./style.css";
import { inWindow } from "../shared/backend/window";

const detail = (event: Event) => (event as CustomEvent<string>).detail;
addEventListener("select-project", (event) => go(linkOf(detail(event))));
addEventListener("operation-error", (event) => show({ failure: detail(event) }));

if (inWindow) refresh();
else {
  followLinks();
  await enter();
}
createRoot(document.getElementById("page")!).render(<App />);
