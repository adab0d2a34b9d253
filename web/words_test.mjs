// Pages know the failures of a project's services by pieces of what these say.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

test("what the pages explain of services' words is said by one", () => {
  const ofPostgres = [
    "update or delete on table",
    "contains null values",
    "date/time field value out of range",
    "infinite recursion detected in policy",
  ];
  const words = readFileSync(new URL("shared/parts/plain_words.ts", import.meta.url), "utf8");
  const sources = execFileSync("grep", ["-rh", "--include=*.cpp", "", "guests"], {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    encoding: "utf8",
    maxBuffer: 1 << 26,
  });
  const pieces = [
    ...words.split("const ofProjects")[1].matchAll(/^  \[(?:\n    )?"((?:[^"\\]|\\.)*)"/gm),
  ].map(([, piece]) => piece);
  assert(pieces.length > 5);
  assert.deepEqual(
    pieces.filter((piece) => !ofPostgres.includes(piece) && !sources.includes(piece)),
    [],
  );
});
