// What assistants may be allowed, in plain words.

export interface Grant {
  projects: string[];
  installation: boolean;
  organizations?: number[];
  scopes: string[];
}

export interface Right {
  scope: string;
  words: string; // after "may"
  tools?: string[]; // the groups of tools that it is for; without any it can't be chosen yet
  usual?: boolean;
  everywhere?: boolean; // only together with all projects
}

export const rights: Right[] = [
  {
    scope: "database_read",
    words: "read everything in the database",
    tools: ["database", "debugging", "development", "docs"],
    usual: true,
  },
  { scope: "database_write", words: "change and delete everything in the database", tools: ["database"] },
  { scope: "logs_read", words: "read the logs", tools: ["debugging"], usual: true },
  {
    scope: "notebooks_read",
    words: "read notebooks and run their queries",
    tools: ["notebooks"],
    usual: true,
  },
  { scope: "notebooks_write", words: "save and delete notebooks", tools: ["notebooks"], usual: true },
  {
    scope: "storage_read",
    words: "see the file storage’s buckets and settings",
    tools: ["storage"],
    usual: true,
  },
  { scope: "storage_write", words: "change the file storage’s settings", tools: ["storage"] },
  {
    scope: "project_read",
    words: "see all projects and organizations",
    tools: ["account"],
    everywhere: true,
    usual: true,
  },
  {
    scope: "project_lifecycle",
    words: "start, stop and create projects",
    tools: ["account"],
    everywhere: true,
  },
  { scope: "project_create", words: "create projects" },
  { scope: "functions_read", words: "read edge functions" },
  { scope: "functions_write", words: "deploy and delete edge functions, and ask you for their secrets" },
  { scope: "branches_read", words: "see branches" },
  { scope: "branches_write", words: "create, merge and delete branches" },
  { scope: "feedback", words: "send feedback to the makers of Kivo Desktop" },
];

export const wordsOf = ({ scopes }: Grant) =>
  scopes.map((scope) => rights.find((right) => right.scope === scope)?.words ?? scope.replaceAll("_", " "));

export const groupsOf = (scopes: string[]) => [
  ...new Set(rights.flatMap(({ scope, tools = [] }) => (scopes.includes(scope) ? tools : []))),
];
