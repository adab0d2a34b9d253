// The sections of the Studio, in the order of their tabs. Each is a file whose default export draws everything
// below "#/NAME".
import { lazy, type ComponentType } from "react";
import type { SectionProps } from "./place";

const section = (
  name: string,
  title: string,
  load: () => Promise<{ default: ComponentType<SectionProps> }>,
  always = false, // also while the project doesn't run
) => ({
  always,
  name,
  title,
  Page: lazy(load),
});

export const sections = [
  section("tables", "Tables", () => import("./tables")),
  section("sql", "SQL", () => import("./sql")),
  section("migrations", "Migrations", () => import("./migrations")),
  section("users", "Users", () => import("./users")),
  section("files", "Files", () => import("./files")),
  section("functions", "Edge Functions", () => import("./functions"), true),
];
