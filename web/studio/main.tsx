// What lies in one project: its tables, SQL, users and files. The address names the project, and behind "#"
// the page.
import { createRoot } from "react-dom/client";
import { refresh } from "../shared/backend/store";
import { App } from "./app";
import "./studio.css";

refresh();
createRoot(document.getElementById("page")!).render(<App />);
