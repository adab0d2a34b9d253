// The queries that the user has opened, with what they gave. They stay while he looks at other pages, and what
// he typed outlives a reload.
import { readCatalogue } from "./catalogue";
import { run, type Refusal, type Result } from "./database";
import { go, link, project, replace } from "./place";
import { ask, shared } from "./tasks";

const content = `/api/platform/projects/${project}/content`;

export interface Snippet {
  id: string;
  name: string;
  folder_id: string | null;
  content: { sql: string };
}

export interface Folder {
  id: string;
  name: string;
}

// ------------------------------------------------------------------------------------ What is saved

export interface Library {
  folders: Folder[];
  snippets: Omit<Snippet, "content">[];
}

const library = shared<{ saved: Library | null; failure: string }>({ saved: null, failure: "" });
export const useLibrary = library.use;

let latest = 0; // reading: an older one that comes late says nothing new

export async function readLibrary() {
  const mine = ++latest;
  const saved: Library = { folders: [], snippets: [] };
  try {
    let cursor: string | null = "";
    do {
      const parameters = new URLSearchParams({
        everywhere: "true",
        sort_by: "name",
        sort_order: "asc",
        limit: "1000",
      });
      if (cursor) parameters.set("cursor", cursor);
      const page: { cursor: string | null; data: { folders: Folder[]; contents: Library["snippets"] } } =
        await ask("GET", `${content}/folders?${parameters}`);
      saved.folders = page.data.folders;
      saved.snippets.push(...page.data.contents);
      cursor = page.cursor;
    } while (cursor);
    saved.folders.sort((a, b) => a.name.localeCompare(b.name));
    if (mine === latest) library.set({ saved, failure: "" });
  } catch (error) {
    if (mine === latest) library.set({ ...library.get(), failure: (error as Error).message });
  }
}

// The folder of that name, which is made if there is none; null without a name.
async function folderNamed(name: string) {
  if (!name) return null;
  const known = library.get().saved?.folders.find((folder) => folder.name === name);
  return (known ?? (await ask<Folder>("POST", content + "/folders", { name }))).id;
}

export async function renameFolder(id: string, name: string) {
  await ask("PATCH", `${content}/folders/${id}`, { name });
  await readLibrary();
}

// ------------------------------------------------------------------------- What was typed and not saved

// By a query's identifier. It outlives the tab.
const drafts = `query ${project} `;
const long = new Map<string, string>(); // those that are too long for that
addEventListener("beforeunload", (event) => long.size && event.preventDefault());
export const draftOf = (id: string) => long.get(id) ?? localStorage.getItem(drafts + id);
export function keepDraft(id: string, text: string | null) {
  long.delete(id);
  localStorage.removeItem(drafts + id);
  if (text === null) return;
  try {
    localStorage.setItem(drafts + id, text);
  } catch {
    long.set(id, text);
  }
}

// ------------------------------------------------------------------------------------- What is open

export interface Query {
  key: number; // the same even when it is saved and gets an identifier
  saved: Snippet | null;
  first: string; // what it began with
  text: string;
  running: AbortController | null;
  result: (Result & { time: number }) | null; // in milliseconds
  failure: Refusal | null;
  stopped: boolean; // by the user
}

const queries = shared<Record<string, Query>>({});
export const useQueries = queries.use;
export const isChanged = ({ saved, first, text }: Query) => text !== (saved?.content.sql ?? first);

const isNew = (id: string) => id.startsWith("new");
const newId = () => "new-" + Date.now().toString(36); // in their order
export const unsaved = (all: Record<string, Query>) =>
  Object.entries(all)
    .filter(([id, query]) => isNew(id) && query.text.trim() && isChanged(query))
    .sort(([a], [b]) => a.localeCompare(b));

let last = 0;
const add = (id: string, saved: Snippet | null, first = "") => {
  const text = draftOf(id) ?? saved?.content.sql ?? first;
  const nothing = { running: null, result: null, failure: null, stopped: false };
  queries.set({ ...queries.get(), [id]: { key: ++last, saved, first, text, ...nothing } });
};
for (const key of Object.keys(localStorage))
  if (key.startsWith(drafts + "new")) add(key.slice(drafts.length), null);

// Of the one that has this key, whatever its identifier is by now.
function change(key: number, changes: Partial<Query>) {
  const found = Object.entries(queries.get()).find(([, query]) => query.key === key);
  if (found) queries.set({ ...queries.get(), [found[0]]: { ...found[1], ...changes } });
}

// The one that the address names, else the one that was looked at last.
let looked = newId();
export const lookAt = (id = "") => (looked = id || looked);

export async function open(id: string) {
  const saved = isNew(id) ? null : await ask<Snippet>("GET", `${content}/item/${id}`);
  const query = queries.get()[id];
  const text = draftOf(id) ?? saved?.content.sql ?? query?.text; // another tab may have changed it
  if (!query || (query.text !== text && !query.running)) add(id, saved);
  else change(query.key, { saved });
}

export function type(id: string, text: string) {
  const query = queries.get()[id]!;
  change(query.key, { text });
  keepDraft(id, isChanged({ ...query, text }) ? text : null);
}

export const howTo = "-- Change this as you need it, then run it.\n";

// Opens a new query that begins with the text.
export function begin(text = "") {
  const id = newId();
  add(id, null, text);
  go(link("sql", id));
}

// What the first of these statements would do to all rows of a table that has no condition.
export async function threatIn(statements: string[]) {
  for (const sql of statements)
    try {
      const { operation, tables, whereClause } = await ask<{
        operation: string;
        tables: string[];
        whereClause: string | null;
      }>("POST", "/api/parse-query", { sql });
      if (!whereClause && ["DELETE", "UPDATE"].includes(operation))
        return { deletes: operation === "DELETE", table: tables.length === 1 ? tables[0]! : "its table" };
    } catch {
      // the database will say what is wrong with it
    }
  return null;
}

export async function execute(key: number, sql: string) {
  const running = new AbortController();
  const began = performance.now();
  change(key, { running, result: null, failure: null, stopped: false });
  try {
    const result = await run(sql, running.signal);
    change(key, { running: null, result: { ...result, time: performance.now() - began } });
  } catch (error) {
    const stopped = running.signal.aborted;
    change(key, { running: null, stopped, failure: stopped ? null : (error as Refusal) });
    if (!stopped) throw error;
  } finally {
    if (/\b(create|alter|drop|comment)\b/i.test(sql)) readCatalogue();
  }
}

// A new query moves to a page of its own.
export async function save(id: string, name: string, folder: string) {
  const query = queries.get()[id]!;
  if (query.saved) {
    const now = await ask<Snippet>("GET", `${content}/item/${query.saved.id}`).catch(() => null);
    if (now && now.content.sql !== query.saved.content.sql) {
      change(query.key, { saved: now });
      throw new Error(
        "This query was changed elsewhere. Save it again to replace that version, or discard your changes to see it.",
      );
    }
  }
  const saved = await ask<Snippet>("PUT", content, {
    id: query.saved?.id ?? crypto.randomUUID(),
    name,
    content: { sql: query.text, schema_version: "1.0" },
    folder_id: await folderNamed(folder),
  });
  const { [id]: moved, ...others } = queries.get();
  const now = { ...moved!, saved };
  queries.set({ ...others, [saved.id]: now });
  if (saved.id !== id) replace(link("sql", lookAt(saved.id)));
  keepDraft(id, null);
  if (isChanged(now)) keepDraft(saved.id, now.text); // typed meanwhile
  await readLibrary();
}

// Closes those that are no longer there, and leaves the page of such a one.
async function close(isGone: (query: Query, id: string) => boolean) {
  const all = Object.entries(queries.get());
  const gone = all.filter(([id, query]) => isGone(query, id)).map(([id]) => id);
  queries.set(Object.fromEntries(all.filter(([id]) => !gone.includes(id))));
  for (const id of gone) {
    keepDraft(id, null);
    if (looked === id) looked = newId();
    if (location.hash === link("sql", id)) replace(link("sql", looked));
  }
  await readLibrary();
}

export async function remove(id: string) {
  if (!isNew(id)) await ask("DELETE", `${content}?ids=${id}`);
  await close((_, each) => each === id);
}

export async function deleteFolder(id: string) {
  await ask("DELETE", `${content}/folders?ids=${id}`);
  await close(({ saved }) => saved?.folder_id === id);
}
