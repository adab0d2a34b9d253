// The application tells failures apart by their sentences: each piece that the pages look for has to be in one.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const read = (file) => readFileSync(root + file, "utf8");
const [names, lists] = read("web/shared/parts/plain_words.ts")
  .split("const words")[1]
  .split("const meanings");
const told = [
  ...read("web/shared/parts/failures.ts")
    .split("const pieces")[1]
    .matchAll(/"([^"]+)"/g),
].map(([, one]) => one);
const pieces = [
  ...[...lists.matchAll(/^  \[(?:\n    )?"((?:[^"\\]|\\.)*)"/gm)].map(([, piece]) => piece),
  ...told.filter((one) => one.includes(" ")),
];
const ofOthers = ["database or disk is full", "update or delete on table", "contains null values"]; // SQLite's and PostgreSQL's own
// Some are put together, of these.
const parts = (piece) => piece.split(/(?<=^service )/);

test("each failure that has plain words is told somewhere", () => {
  const files = execFileSync(
    "git",
    ["ls-files", "common", "clerk", "core", "runtime", "api", "shell", "guests"],
    {
      cwd: root,
      encoding: "utf8",
    },
  );
  const sources = files
    .split("\n")
    .filter((file) => /(?<!_test)\.(cpp|h|ts|sql)$/.test(file))
    .map((file) => read(file).replace(/"\s*\n\s*"/g, "")) // sentences of several lines
    .join("\n");
  assert(pieces.length > 50);
  assert.deepEqual(
    pieces.filter(
      (piece) => !ofOthers.includes(piece) && !parts(piece).every((part) => sources.includes(part)),
    ),
    [],
  );
});

test("the pages' names for failures are the application's", () => {
  const list = read("common/failures.h");
  const known = [
    ...[...names.matchAll(/^  (\w+):/gm)].map(([, name]) => name),
    ...told.filter((one) => !one.includes(" ")),
  ];
  assert(known.length > 10);
  assert.deepEqual(
    known.filter((name) => !list.includes(`{"${name}", "`)),
    [],
  );
});
