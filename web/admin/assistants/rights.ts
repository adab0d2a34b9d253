// What assistants may be allowed, in plain words.

export interface Grant {
  projects: string[];
  installation: boolean;
  organizations?: number[];
  scopes: string[];
}

interface Right {
  scope: string;
  words: string; // after "can"
  hint?: string; // what they speak of
  usual?: boolean;
  everywhere?: boolean; // only together with all projects
}

export const rights: Right[] = [
  { scope: "database_read", words: "read everything in the database", usual: true },
  { scope: "database_write", words: "change and delete everything in the database" },
  { scope: "logs_read", words: "read the logs", usual: true },
  {
    scope: "notebooks_read",
    words: "read notebooks and run their queries",
    hint: "Notebooks hold an assistant’s own notes and queries.",
    usual: true,
  },
  { scope: "notebooks_write", words: "save and delete notebooks", usual: true },
  { scope: "storage_read", words: "see the file storage’s buckets and settings", usual: true },
  { scope: "storage_write", words: "change the file storage’s settings" },
  { scope: "functions_read", words: "read edge functions, and the names of their secrets", usual: true },
  {
    scope: "functions_write",
    words: "deploy edge functions, which can read and change everything in the project, its secrets included",
  },
  {
    scope: "branches_read",
    words: "see branches",
    hint: "Branches are copies of a project, to try changes in.",
    usual: true,
  },
  { scope: "branches_write", words: "create and delete branches, and merge them into the project" },
  { scope: "project_read", words: "see all projects and organizations", everywhere: true, usual: true },
  { scope: "project_lifecycle", words: "create, start and stop projects", everywhere: true },
  { scope: "project_create", words: "create projects", everywhere: true },
  { scope: "feedback", words: "send feedback to the developers of Kivo Desktop" },
];

export const wordsOf = ({ scopes }: Grant) =>
  scopes.map((scope) => rights.find((right) => right.scope === scope)?.words ?? scope.replaceAll("_", " "));
