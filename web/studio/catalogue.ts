// The tables of the project's database, and what can be read like one.
import { useLoaded } from "../shared/parts/tasks";
import { database, look } from "./database";
import { ask, shared } from "./tasks";

export interface Column {
  name: string;
  format: string; // "int8", "_text" for lists of texts
  data_type: string; // "bigint"
  declared_type: string; // "numeric(8,2)", "public.mood"
  default_value: string | null;
  is_identity: boolean;
  identity_generation: "ALWAYS" | "BY DEFAULT" | null;
  is_generated: boolean;
  is_nullable: boolean;
  is_unique: boolean;
  check: string | null;
  enums: string[];
  comment: string | null;
}

export interface ForeignKey {
  constraint_name: string;
  source_schema: string;
  source_table_name: string;
  source_columns: string[];
  target_table_schema: string;
  target_table_name: string;
  target_columns: string[];
}

export interface Table {
  id: number;
  schema: string;
  name: string;
  kind: "table" | "view" | "materialized view" | "foreign table";
  columns: Column[];
  comment: string | null;
  primary_keys: { name: string }[];
  relationships: ForeignKey[];
  rls_enabled?: boolean;
  live_rows_estimate?: number;
}

interface Catalogue {
  tables: Table[] | null; // null until they were read
  failure: string;
  isBrief: boolean; // without columns, as all together would be too many, or aren't there yet
  isBegun: boolean; // so far only names are there
}

const known = shared<Catalogue>({ tables: null, failure: "", isBrief: false, isBegun: false });
export const useCatalogue = known.use;

const lists: [list: string, kind: Table["kind"]][] = [
  ["tables", "table"],
  ["views", "view"],
  ["materialized-views", "materialized view"],
  ["foreign-tables", "foreign table"],
];

const nothing: Partial<Table> = { columns: [], primary_keys: [], relationships: [] };

const readList = async (list: string, kind: Table["kind"], query: string) => {
  const found = await ask<Table[]>("GET", `${database}${list}?without_size=true&${query}`);
  return found.map((table) => ({ ...nothing, ...table, kind })); // only tables have keys
};

const sort = (tables: Table[]) =>
  tables.sort((a, b) => a.schema.localeCompare(b.schema) || a.name.localeCompare(b.name));

// Where there are many tables, their names alone are there much sooner than the rest.
async function readNames() {
  const many = 200;
  const { rows } = await look(
    "select c.oid::int8 as id, nspname as schema, relname as name, case relkind when 'v' then 'view' " +
      "when 'm' then 'materialized view' when 'f' then 'foreign table' else 'table' end as kind " +
      "from pg_class c join pg_namespace n on n.oid = relnamespace where relkind in ('r', 'p', 'v', 'm', 'f') " +
      "and nspname not in ('pg_catalog', 'information_schema', 'pg_toast') and has_table_privilege(c.oid, 'select')",
  );
  if (rows.length < many || known.get().tables) return;
  const tables = sort(rows.map((row) => ({ ...nothing, ...row }) as Table));
  known.set({ tables, failure: "", isBrief: true, isBegun: true });
}

let latest = 0; // reading: an older one that comes late says nothing new
let isTooMuch = false; // to read all columns together

export async function readCatalogue(): Promise<void> {
  const mine = ++latest;
  const isBrief = isTooMuch;
  if (!known.get().tables) readNames().catch(() => {}); // what follows tells why
  try {
    const read = ([list, kind]: (typeof lists)[number]) =>
      readList(list, kind, `include_columns=${!isBrief}`);
    const tables = (await Promise.all(lists.map(read))).flat();
    if (mine !== latest) return;
    sort(tables);
    const before = known.get();
    if (before.failure || JSON.stringify(tables) !== JSON.stringify(before.tables))
      known.set({ tables, failure: "", isBrief, isBegun: false });
  } catch (error) {
    if (mine !== latest) return;
    const { message } = error as Error;
    isTooMuch ||= message === "result limit";
    if (isTooMuch && !isBrief) await readCatalogue();
    else known.set({ ...known.get(), failure: message });
  }
}

// The same table with its columns, once they are there.
export function useWhole(table: Table | undefined) {
  const { isBrief } = known.use();
  const { value, failure } = useLoaded(async () => {
    if (!isBrief || !table) return;
    const [list] = lists.find(([, kind]) => kind === table.kind)!;
    const query = new URLSearchParams({ included_schemas: table.schema, name: table.name });
    return (await readList(list, table.kind, `include_columns=true&${query}`))[0];
  }, [isBrief, table]);
  return { whole: isBrief ? (value?.id === table?.id ? value : undefined) : table, failure };
}

// For pages that show what is known meanwhile.
export function renewCatalogue() {
  const { tables, isBegun } = known.get();
  if (tables && !isBegun) void readCatalogue();
}

type Keyed = Pick<Table, "schema" | "name" | "relationships">;

// The foreign keys that lead from this table to others.
export const referencesOf = (table: Keyed) =>
  table.relationships.filter(
    (key) => key.source_schema === table.schema && key.source_table_name === table.name,
  );

export const isKey = (table: Table, column: Column) =>
  table.primary_keys.some(({ name }) => name === column.name);

// As people would type it: "open", where the database has 'open'::text.
export const defaultOf = ({ default_value }: Column) =>
  default_value?.replace(/^'((?:[^']|'')*)'::[\w ."[\]()]+$/, (_, text) =>
    text ? text.replaceAll("''", "'") : "empty string",
  );

// Whether new rows belong to whoever adds them by the API.
export const isOwner = ({ default_value }: Column) => Boolean(default_value?.includes("auth.uid()"));

// What is known so far, without waiting for more.
export const tablesKnown = () => known.get().tables ?? [];

// The table that a key leads to.
export const targetOf = ({ target_table_schema, target_table_name }: ForeignKey) =>
  tablesKnown().find(({ schema, name }) => schema === target_table_schema && name === target_table_name);

// Whether the column refers to users, be it by a table that has a row for each of them.
export function refersToUsers(table: Keyed, column: string, further = true): boolean {
  const key = referencesOf(table).find(({ source_columns }) => source_columns.includes(column));
  if (!key || key.target_table_schema === "auth") return Boolean(key);
  const target = further && targetOf(key);
  return Boolean(target) && refersToUsers(target as Table, key.target_columns[0]!, false);
}

export const typeOf = ({ data_type, declared_type, format }: Column) =>
  !declared_type.includes(".") ? declared_type : data_type === "ARRAY" ? format.slice(1) + "[]" : format;
