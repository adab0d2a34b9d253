// SQL for the project's database.
import { Quoted, reasonIn, send } from "../shared/backend/request";
import { inPlainWords } from "../shared/parts/plain_words";
import { project } from "./place";
import { signedIn } from "./tasks";

export const database = `/api/platform/pg-meta/${project}/`;

// The words that the database itself quotes as names
const reserved = new Set(
  (
    "all analyse analyze and any array as asc asymmetric authorization between bigint binary bit boolean " +
    "both case cast char character check coalesce collate collation column concurrently constraint create " +
    "cross current_catalog current_date current_role current_schema current_time current_timestamp " +
    "current_user dec decimal default deferrable desc distinct do else end except exists extract false " +
    "fetch float for foreign freeze from full grant greatest group grouping having ilike in initially inner " +
    "inout int integer intersect interval into is isnull join json json_array json_arrayagg json_exists " +
    "json_object json_objectagg json_query json_scalar json_serialize json_table json_value lateral leading " +
    "least left like limit localtime localtimestamp merge_action national natural nchar none normalize not " +
    "notnull null nullif numeric offset on only or order out outer overlaps overlay placing position " +
    "precision primary real references returning right row select session_user setof similar smallint some " +
    "substring symmetric system_user table tablesample then time timestamp to trailing treat trim true " +
    "union unique user using values varchar variadic verbose when where window with xmlattributes xmlconcat " +
    "xmlelement xmlexists xmlforest xmlnamespaces xmlparse xmlpi xmlroot xmlserialize xmltable"
  ).split(" "),
);

// Names and values as SQL has them. Backslashes are ordinary characters in every session.
export const name = (text: string) =>
  /^[a-z_][a-z0-9_]*$/.test(text) && !reserved.has(text) ? text : '"' + text.replaceAll('"', '""') + '"';
export const literal = (text: string | null) =>
  text === null ? "null" : "'" + text.replaceAll("'", "''") + "'";

export type Row = Record<string, unknown>;

export interface Result {
  columns: string[]; // in their order; none where there are no rows
  rows: Row[];
  hidden: string[]; // names that several columns have, of which only the last is there
  counts: Record<string, number>; // of rows that the statements have found or changed: { INSERT: 2 }
}

// What the database refused, with the place in the text where it found the fault.
export class Refusal extends Quoted {
  constructor(
    message: string,
    more: Quoted["more"],
    readonly position?: number, // as JavaScript counts
  ) {
    super(message, more);
  }
}

export const tooLarge = "The result is larger than 32 MB. Select fewer rows or columns.";

export function refusal(text: string, sql: string) {
  const reason = reasonIn(text);
  const { message } = reason;
  if (!(reason instanceof Quoted))
    return new Refusal(message === "result limit" ? tooLarge : (inPlainWords(message) ?? message), {});
  const { position } = reason.more;
  const before = position && Array.from(sql).slice(0, Number(position) - 1);
  return new Refusal(message, reason.more, before ? before.join("").length : undefined);
}

// JavaScript moves members whose names are whole numbers to the front, so their order is read from the text.
function columnsIn(text: string, first: Row): string[] {
  const names = Object.keys(first);
  if (!names.some((name) => /^\d+$/.test(name))) return names;
  const found: string[] = [];
  let depth = 0;
  for (const [token] of text.matchAll(/"[^"\\]*(?:\\.[^"\\]*)*":?|[[\]{}]/g)) {
    if (token === "[" || token === "{") depth++;
    else if (token === "]" || token === "}") {
      if (--depth === 1) break;
    } else if (depth === 2 && token.endsWith(":")) found.push(JSON.parse(token.slice(0, -1)));
  }
  return found;
}

// JavaScript rounds long numbers, as identifiers within JSON are. Browsers that can do it keep them as written.
const { rawJSON } = JSON as typeof JSON & { rawJSON?: (text: string) => unknown };
const keepLong = (_: string, value: unknown, { source = "" }: { source?: string } = {}) =>
  typeof value === "number" && source.length > 15 && String(value) !== source ? rawJSON!(source) : value;
const rowsIn = (text: string): Row[] =>
  JSON.parse(text, rawJSON && /[:,[]-?[\d.]{16}/.test(text) ? keepLong : undefined);

interface Manner {
  read_only?: boolean; // a single statement, which waits for nobody
  table?: {
    // whose rows a single statement shows or changes
    schema: string;
    name: string;
    viewer?: string; // the claims of somebody's token, to see them through the API
  };
}

// Gives the rows of the last statement that has any. Ending the signal ends the statement, too.
export async function run(sql: string, signal?: AbortSignal, manner: Manner = {}): Promise<Result> {
  const answer = await signedIn(
    send("POST", database + "query", {
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ query: sql, ...manner }),
      signal,
    }),
  );
  const text = await answer.text();
  if (!answer.ok) throw refusal(text, sql);
  const rows = rowsIn(text);
  const counts = JSON.parse(answer.headers.get("x-kivo-counts") ?? "{}");
  const hidden = JSON.parse(decodeURIComponent(answer.headers.get("x-kivo-hidden") ?? "[]"));
  return { rows, columns: rows[0] ? columnsIn(text, rows[0]) : [], hidden, counts };
}

// For what these pages want to know themselves: no function or operator that somebody has added passes for the
// system's.
export const look = (sql: string, signal?: AbortSignal) => run(sql, signal, { read_only: true });

// A value as people read it, and none for null.
export function textOf(value: unknown): string | null {
  if (value === null || value === undefined) return null;
  if (typeof value !== "object") return String(value);
  const { type, data } = value as { type?: unknown; data?: unknown };
  if (type !== "Buffer" || !Array.isArray(data)) return JSON.stringify(value);
  return "\\x" + data.map((byte: number) => byte.toString(16).padStart(2, "0")).join("");
}

// Null is nothing at all, and an empty text a pair of quotes. Spreadsheets take tabs from the clipboard.
export function csvOf({ columns, rows }: Pick<Result, "columns" | "rows">, separator = ",") {
  const field = (text: string | null) =>
    text === null
      ? ""
      : text === "" || /[",\t\r\n]|^\s|\s$/.test(text)
        ? `"${text.replaceAll('"', '""')}"`
        : text;
  const line = (texts: (string | null)[]) => texts.map(field).join(separator) + "\r\n";
  return line(columns) + rows.map((row) => line(columns.map((column) => textOf(row[column])))).join("");
}
