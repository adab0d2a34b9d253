// Reading and writing the rows of one table. All values are texts here, as the database writes them, so that
// nothing gets lost on the way.
import { isKey, type Column, type ForeignKey, type Table } from "./catalogue";
import { isText, kindOf } from "./column_types";
import { Refusal, literal, name, run, tooLarge, type Row } from "./database";
import { link } from "./place";

export const nameOf = (table: Pick<Table, "schema" | "name">) => name(table.schema) + "." + name(table.name);

// Rows are shown and changed with the rights of their table's owner, as they run what he has tied to them.
const placeOf = ({ schema, name }: Table) => ({ schema, name });

// ----------------------------------------------------------------------------------------- Reading

const at = (column: Column) => "t." + name(column.name);

export const exampleOfTime = "Write it as 2027-05-14 18:30.";

// What somebody typed, unless the database would make a day in May of 5.6.2027.
export function unambiguous(column: Column, text: string) {
  if (kindOf(column).isTime && /^\s*\d\d?[-./]\d\d?[-./]/.test(text))
    throw new Refusal("It isn’t clear which day this is.", {
      column: column.name,
      code: "22007",
      hint: exampleOfTime,
    });
  return text;
}

// By the system's own operator, not one that somebody has added under the same name. For types that it doesn't
// know, lists have it, which compare as an index would.
const compare = (sign: string) => (column: Column, value: string) =>
  column.data_type === "USER-DEFINED" && !column.enums.length
    ? `${at(column)} is not null and array[${at(column)}] operator(pg_catalog.${sign}) ` +
      literal(`{"${value.replace(/["\\]/g, "\\$&")}"}`)
    : `${at(column)} operator(pg_catalog.${sign}) ${literal(unambiguous(column, value))}`;

export const operators: Record<string, (column: Column, value: string) => string> = {
  "=": compare("="),
  "≠": compare("<>"),
  "<": compare("<"),
  "≤": compare("<="),
  ">": compare(">"),
  "≥": compare(">="),
  contains: (column, value) => `strpos(lower(${at(column)}::text), lower(${literal(value)})) > 0`,
  "is null": (column) => `${at(column)} is null`,
  "is not null": (column) => `${at(column)} is not null`,
};
export const takesValue = (operator: string) => !operator.startsWith("is ");

export interface Filter {
  column: string;
  operator: string;
  value: string;
}

export interface Wanted {
  filters: Filter[];
  order: { column: string; descending: boolean } | null;
  starts: number[]; // the first rows of the pages up to the one to show
}

// The same as a part of the page's address, so that reloading the page and going back lead to the same rows.
export function partOf({ filters, order = null, starts = [0] }: Partial<Wanted>) {
  if (!filters?.length && !order && starts.length < 2) return [];
  const texts = filters?.map(({ column, operator, value }) => [column, operator, value]);
  return [JSON.stringify([texts ?? [], order && [order.column, order.descending ? "desc" : "asc"], starts])];
}

export function wantedIn(part: string | undefined, { columns }: Table): Wanted {
  const known = (column: unknown) => columns.some(({ name }) => name === column);
  try {
    const [filters, order, starts] = JSON.parse(part!);
    return {
      filters: (filters as string[][])
        .map(([column, operator, value]) => ({ column: column!, operator: operator!, value: value! }))
        .filter(({ column, operator }) => known(column) && Object.hasOwn(operators, operator)),
      order: order && known(order[0]) ? { column: order[0], descending: order[1] === "desc" } : null,
      starts: (starts as unknown[]).every(Number.isSafeInteger) && starts.length ? starts : [0],
    };
  } catch {
    return { filters: [], order: null, starts: [0] };
  }
}

// Leads to what a foreign key refers to, in a row with these values.
export function addressOf(key: ForeignKey, valueOf: (column: string) => unknown) {
  const filters = key.source_columns.map((column, index) => ({
    column: key.target_columns[index]!,
    operator: "=",
    value: String(valueOf(column) ?? ""),
  }));
  const known = filters.every(({ value }) => value);
  const { target_table_schema: schema, target_table_name: name } = key;
  return { known, address: link("tables", schema, name, ...partOf(known ? { filters } : {})) };
}

export interface Referenced {
  value: string;
  label: string | null; // by what people know it
}

// Rows that a foreign key could refer to: the one with that very value, and those in which the text stands, among
// the latest by their key, as others would have to be searched for long.
export async function readReferenced(target: Table, column: Column, text: string, signal?: AbortSignal) {
  const texts = target.columns.filter((each) => isText(each) && each !== column);
  const known = texts.find(({ name }) => /name|title|label|email/.test(name)) ?? texts[0];
  const value = `${at(column)}::text as value, ${known ? `left(${at(known)}::text, 100)` : "null"} as label`;
  const from = `select ${value} from ${nameOf(target)} t`;
  const type = literal(column.declared_type);
  const { rows } = await run(
    `(${from} where ${at(column)} = (select (given::text)::${column.declared_type} from ` +
      `(select ${literal(text)} as given where pg_input_is_valid(${literal(text)}, ${type}) offset 0) typed)) union all ` +
      `(select * from (${from} order by ${at(column)} desc limit 5000) latest ` +
      `where strpos(lower(concat(value, ' ', label)), lower(${literal(text)})) > 0 order by label, value limit 20)`,
    signal,
    { read_only: true, table: placeOf(target) },
  );
  const found = rows as unknown as Referenced[];
  return found.filter(({ value }, index) => found.findIndex((each) => each.value === value) === index);
}

const conditions = ({ columns }: Table, filters: Filter[]) => {
  const real = filters.filter(({ operator, value }) => value || !takesValue(operator));
  const texts = real.map(({ column, operator, value }) =>
    operators[operator]!(
      columns.find(({ name }) => name === column)!,
      value,
    ),
  );
  return texts.length ? " where " + texts.join(" and ") : "";
};

export interface Page {
  wanted: Wanted;
  rows: Row[]; // with the members "0", "1"… for the columns, and those that find the row again
  starts: number[];
  first: number; // the last of those
  more: boolean; // rows behind these
  viewer: string;
}

// A row as a whole, by which a change notices that somebody else was quicker.
const seen = ({ columns }: Table) => `md5(row(${columns.map(at).join(", ")})::text)`;

const usual = 500; // rows of a page, which has fewer where they are very large
export const member = (index: number) => "c" + index;

// With the claims of somebody's token, what the API shows to him.
export async function readRows(
  table: Table,
  wanted: Wanted,
  viewer: string,
  signal: AbortSignal,
): Promise<Page> {
  const values = table.columns.map(
    ({ name: column }, index) => `t.${name(column)}::text as ${member(index)}`,
  );
  const chosen = table.columns.map(at);
  if (table.kind === "table" && !viewer) {
    values.push(`${seen(table)} as seen, t.tableoid::text as part, t.ctid::text as place`);
    chosen.push("t.tableoid, t.ctid");
  }
  const order = table.primary_keys.map(({ name: column }) => "t." + name(column));
  if (wanted.order)
    order.unshift(`t.${name(wanted.order.column)} ${wanted.order.descending ? "desc" : "asc"}`);
  const from =
    `from ${nameOf(table)} t${conditions(table, wanted.filters)}` +
    (order.length ? ` order by ${order.join(", ")}` : "");
  const { starts } = wanted;
  const first = starts.at(-1)!;
  for (let count = usual; ; count = Math.ceil(count / 10))
    try {
      // The texts of those alone that are shown, as long values of all others would be read for nothing.
      const some = `select ${chosen.join(", ")} ${from} limit ${count + 1} offset ${first}`;
      const { rows } = await run(`select ${values.join(", ") || "1 as nothing"} from (${some}) t`, signal, {
        read_only: true,
        table: { ...placeOf(table), viewer: viewer || undefined },
      });
      return { wanted, rows: rows.slice(0, count), starts, first, more: rows.length > count, viewer };
    } catch (error) {
      if ((error as Error).message !== tooLarge || count === 1) throw error;
    }
}

// ----------------------------------------------------------------------------------------- Writing

export type Values = [column: string, value: string | null][]; // those that are missing stay as they are

// Only that very row, and only as the user saw it.
function sameRow(table: Table, row: Row) {
  const keys = table.columns
    .map((column, index) => [column, row[member(index)] as string] as const)
    .filter(([column]) => isKey(table, column))
    .map(([column, value]) => compare("=")(column, value));
  if (!keys.length)
    keys.push(`t.ctid = ${literal(row.place as string)}`, `t.tableoid = ${literal(row.part as string)}`);
  return `${keys.join(" and ")} and ${seen(table)} = ${literal(row.seen as string)}`;
}

// Lets a change answer with the row's key as it is then, under the same members as in a page.
function withKey(table: Table) {
  const keys = table.columns.flatMap((column, index) =>
    isKey(table, column) ? [`${at(column)}::text as ${member(index)}`] : [],
  );
  return keys.length ? " returning " + keys.join(", ") : "";
}

// Leads to the row with such a key alone.
export function addressOfRow({ columns, schema, name }: Table, key: Row) {
  const filters = columns.flatMap((column, index) =>
    member(index) in key ? [{ column: column.name, operator: "=", value: String(key[member(index)]) }] : [],
  );
  return link("tables", schema, name, ...partOf({ filters }));
}

async function change(wanted: number, table: Table, sql: string) {
  const { counts, rows } = await run(sql, undefined, { table: placeOf(table) });
  const done = (counts.UPDATE ?? 0) + (counts.DELETE ?? 0);
  if (done === wanted) return rows[0];
  throw new Refusal(
    done
      ? `Only ${done} of ${wanted} rows were deleted, because the others have been changed elsewhere.`
      : "Nothing was saved, because this row has been changed or deleted elsewhere.",
    { hint: "Close this and reload the rows." },
  );
}

export const updateRow = (table: Table, row: Row, values: Values) => {
  const changes = values.map(([column, value]) => `${name(column)} = ${literal(value)}`);
  const sql = `update ${nameOf(table)} t set ${changes.join(", ")} where ${sameRow(table, row)}`;
  return change(1, table, sql + withKey(table));
};

export const deleteRows = (table: Table, rows: Row[]) => {
  const same = rows.map((row) => `(${sameRow(table, row)})`);
  return change(rows.length, table, `delete from ${nameOf(table)} t where ${same.join(" or ")}`);
};

export const insertRow = async (table: Table, values: Values) => {
  const content = values.length
    ? `(${values.map(([column]) => name(column)).join(", ")}) ` +
      `values (${values.map(([, value]) => literal(value)).join(", ")})`
    : "default values";
  const sql = `insert into ${nameOf(table)} as t ${content}${withKey(table)}`;
  return (await run(sql, undefined, { table: placeOf(table) })).rows[0];
};

// The columns that a refusal is about, which the database mostly names by a constraint, or not at all.
export async function columnsOf({ more }: Refusal, table: Table, values: Values): Promise<string[]> {
  const given = values.map(([column, value]) => `(${literal(column)}, ${literal(value)})`);
  const { rows } = await run(
    `select attname as name from pg_attribute left join (values ${given.join(", ") || "('', '')"}) ` +
      `given(name, value) on given.name = attname where attrelid = ${Number(table.id)} and attnum > 0 ` +
      `and (attname = ${literal(more.column ?? "")} or attnum = any(array(select unnest(conkey) from pg_constraint ` +
      `where conrelid = attrelid and conname = ${literal(more.constraint ?? "")})) ` +
      "or not pg_input_is_valid(value, format_type(atttypid, atttypmod)))",
    undefined,
    { read_only: true, table: placeOf(table) },
  );
  return rows.map(({ name }) => name as string);
}

export const isWritable = (column: Column) => !column.is_generated && column.identity_generation !== "ALWAYS";
