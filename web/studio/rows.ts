// Reading and writing the rows of one table. All values are texts here, as the database writes them, so that
// nothing gets lost on the way.
import { isKey, type Column, type Table } from "./catalogue";
import { Refusal, literal, name, run, tooLarge, type Row } from "./database";

export const nameOf = (table: Table) => name(table.schema) + "." + name(table.name);

// ----------------------------------------------------------------------------------------- Reading

export const operators: Record<string, (column: string, value: string) => string> = {
  "=": (column, value) => `${column} = ${value}`,
  "≠": (column, value) => `${column} <> ${value}`,
  "<": (column, value) => `${column} < ${value}`,
  "≤": (column, value) => `${column} <= ${value}`,
  ">": (column, value) => `${column} > ${value}`,
  "≥": (column, value) => `${column} >= ${value}`,
  contains: (column, value) => `strpos(lower(${column}::text), lower(${value})) > 0`,
  "is null": (column) => `${column} is null`,
  "is not null": (column) => `${column} is not null`,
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

const conditions = (filters: Filter[]) => {
  const real = filters.filter(({ operator, value }) => value || !takesValue(operator));
  const texts = real.map(({ column, operator, value }) =>
    operators[operator]!("t." + name(column), literal(value)),
  );
  return texts.length ? " where " + texts.join(" and ") : "";
};

export interface Page {
  rows: Row[]; // with the members "0", "1"… for the columns, and those that find the row again
  starts: number[];
  first: number; // the last of those
  more: boolean; // rows behind these
}

const usual = 500; // rows of a page, which has fewer where they are very large
export const member = (index: number) => "c" + index;

export async function readRows(table: Table, wanted: Wanted, signal: AbortSignal): Promise<Page> {
  const values = table.columns.map(
    ({ name: column }, index) => `t.${name(column)}::text as ${member(index)}`,
  );
  if (table.kind === "table")
    values.push("md5(row(t.*)::text) as seen, t.tableoid::text as part, t.ctid::text as place");
  const order = table.primary_keys.map(({ name: column }) => "t." + name(column));
  if (wanted.order)
    order.unshift(`t.${name(wanted.order.column)} ${wanted.order.descending ? "desc" : "asc"}`);
  const text =
    `select ${values.join(", ") || "1 as nothing"} from ${nameOf(table)} t${conditions(wanted.filters)}` +
    (order.length ? ` order by ${order.join(", ")}` : "");
  const { starts } = wanted;
  const first = starts.at(-1)!;
  for (let count = usual; ; count = Math.ceil(count / 10))
    try {
      const { rows } = await run(`${text} limit ${count + 1} offset ${first}`, signal);
      return { rows: rows.slice(0, count), starts, first, more: rows.length > count };
    } catch (error) {
      if ((error as Error).message !== tooLarge || count === 1) throw error;
    }
}

// ----------------------------------------------------------------------------------------- Writing

export type Values = Record<string, string | null>; // by column; those that are missing stay as they are

// Only that very row, and only as the user saw it.
function sameRow(table: Table, row: Row) {
  const keys = table.columns
    .map((column, index) => [column, row[member(index)] as string] as const)
    .filter(([column]) => isKey(table, column))
    .map(([column, value]) => `t.${name(column.name)} = ${literal(value)}`);
  if (!keys.length)
    keys.push(`t.ctid = ${literal(row.place as string)}`, `t.tableoid = ${literal(row.part as string)}`);
  return `${keys.join(" and ")} and md5(row(t.*)::text) = ${literal(row.seen as string)}`;
}

async function change(wanted: number, sql: string) {
  const { rows } = await run(
    `with changed as (${sql} returning 1) select count(*)::int as number from changed`,
  );
  const done = rows[0]!.number as number;
  if (done === wanted) return;
  throw new Refusal(
    done
      ? `Only ${done} of ${wanted} rows were deleted, because the others have been changed elsewhere.`
      : "Nothing was saved, because this row has been changed or deleted elsewhere.",
    { hint: "Close this and reload the rows." },
  );
}

export const updateRow = (table: Table, row: Row, values: Values) => {
  const changes = Object.entries(values).map(([column, value]) => `${name(column)} = ${literal(value)}`);
  return change(1, `update ${nameOf(table)} t set ${changes.join(", ")} where ${sameRow(table, row)}`);
};

export const deleteRows = (table: Table, rows: Row[]) => {
  const same = rows.map((row) => `(${sameRow(table, row)})`);
  return change(rows.length, `delete from ${nameOf(table)} t where ${same.join(" or ")}`);
};

export const insertRow = (table: Table, values: Values) => {
  const columns = Object.keys(values);
  const content = columns.length
    ? `(${columns.map(name).join(", ")}) values (${Object.values(values).map(literal).join(", ")})`
    : "default values";
  return run(`insert into ${nameOf(table)} ${content}`);
};

export const isWritable = (column: Column) => !column.is_generated && column.identity_generation !== "ALWAYS";

// Whether an empty text is a value of its own there.
export const isText = ({ format }: Column) => /^(text|varchar|bpchar|citext|name|char)$/.test(format);
