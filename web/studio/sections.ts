// The sections of the Studio, in the order of their tabs. Each is a file whose default export draws everything
// below "#/NAME".
import { lazy, type ComponentType } from "react";
import type { SectionProps } from "./place";

type Loaded = Promise<{ default: ComponentType<SectionProps> }>;

// After an update of the application, the parts that this page was made for may be gone.
const current = (load: () => Loaded) => () =>
  load().catch((error): Loaded => {
    if (performance.now() < 10_000) throw error; // it is new, so another one wouldn't help
    location.reload();
    return new Promise(() => {});
  });

const section = (
  name: string,
  title: string,
  load: () => Loaded,
  always = false, // also while the project doesn't run
) => ({
  always,
  name,
  title,
  Page: lazy(current(load)),
});

export const sections = [
  section("tables", "Tables", () => import("./tables")),
  section("sql", "SQL", () => import("./sql")),
  section("migrations", "Migrations", () => import("./migrations")),
  section("users", "Users", () => import("./users")),
  section("files", "Files", () => import("./files")),
  section("functions", "Edge Functions", () => import("./functions"), true),
];
