// Pages and application know failures by the names in common/failures.h, and those of services by pieces of what
// these say.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const read = (file) => readFileSync(root + file, "utf8");
const [names, ofProjects] = read("web/shared/parts/plain_words.ts")
  .split("const words")[1]
  .split("const ofProjects");
const told =
  read("web/shared/parts/failures.ts").split("const kinds")[1] +
  read("web/admin/projects/edits.ts").split("const refusals")[1].split("export")[0];
const all = (text, pattern) => [...text.matchAll(pattern)].map(([, found]) => found);

test("the pages' names for failures are the application's", () => {
  const list = read("common/failures.h");
  const known = [...all(names, /^  (\w+):/gm), ...all(told, /"(\w+)"/g)];
  assert(known.length > 100);
  assert.deepEqual(
    known.filter((name) => !list.includes(`{"${name}", "`)),
    [],
  );
});

test("what the pages explain of services' words is said by one", () => {
  const ofPostgres = [
    "update or delete on table",
    "contains null values",
    "infinite recursion detected in policy",
  ];
  const sources = execFileSync("grep", ["-rh", "--include=*.cpp", "", "guests"], {
    cwd: root,
    encoding: "utf8",
    maxBuffer: 1 << 26,
  });
  const pieces = all(ofProjects, /^  \[(?:\n    )?"((?:[^"\\]|\\.)*)"/gm);
  assert(pieces.length > 5);
  assert.deepEqual(
    pieces.filter((piece) => !ofPostgres.includes(piece) && !sources.includes(piece)),
    [],
  );
});
