// Writes the manifest of the Studio's pages, by which the application knows that they are whole:
//
//   node make_bundle.mjs FOLDER
//
// The pages lie in FOLDER/studio/public.
import { createHash } from "node:crypto";
import { readFileSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { join, relative, sep } from "node:path";

const [, , bundle] = process.argv;
const pages = join(bundle, "studio", "public");
const digest = (content) => createHash("sha256").update(content).digest("hex");

const below = (folder) =>
  readdirSync(folder).flatMap((name) => {
    const path = join(folder, name);
    return statSync(path).isDirectory() ? below(path) : [path];
  });

const files = {};
for (const path of below(pages).sort())
  files[relative(pages, path).split(sep).join("/")] = digest(readFileSync(path));

const studio = digest(JSON.stringify(files)).slice(0, 40); // another one for other pages
const write = (name, value) => writeFileSync(join(bundle, name), JSON.stringify(value, null, 2) + "\n");
write("manifest.json", { format: "kivo-desktop-static-studio", apiVersion: 1, studio, files });
write("build.json", { studio });
