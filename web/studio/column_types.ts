// What the Studio knows of columns' types. A new one joins as a row; without one, values are plain text.
import type { Column } from "./catalogue";

interface ColumnType {
  name?: string; // with which "New table" offers it
  defaults?: string[]; // that it offers there, besides values
  values?: string[]; // all that there are
  isNumber?: boolean;
  isText?: boolean; // an empty one is a value
  isLong?: boolean; // has several lines
  isTime?: boolean; // knows "today"
}

export const nextNumber = "next number";

// By what the database calls them, in the order in which they are offered.
const types: Record<string, ColumnType> = {
  text: { name: "text", isText: true, isLong: true },
  int8: { name: "bigint", defaults: [nextNumber], isNumber: true },
  int4: { name: "integer", defaults: [nextNumber], isNumber: true },
  numeric: { name: "numeric", isNumber: true },
  bool: { name: "boolean", defaults: ["true", "false"], values: ["true", "false"] },
  date: { name: "date", defaults: ["current_date"], isTime: true },
  timestamptz: { name: "timestamptz", defaults: ["now()"], isTime: true },
  uuid: { name: "uuid", defaults: ["gen_random_uuid()", "auth.uid()"] },
  jsonb: { name: "jsonb", isLong: true },

  int2: { isNumber: true },
  float4: { isNumber: true },
  float8: { isNumber: true },
  varchar: { isText: true },
  bpchar: { isText: true },
  citext: { isText: true },
  name: { isText: true },
  char: { isText: true },
  json: { isLong: true },
  xml: { isLong: true },
  timestamp: { isTime: true },
  time: { isTime: true },
  timetz: { isTime: true },
};

export const offeredTypes = new Map(
  Object.entries(types).flatMap(([format, { name }]) => (name ? [[name, format]] : [])),
);

export const kindOf = ({ format }: Pick<Column, "format">): ColumnType => types[format] ?? {};
export const isText = (column: Column) => Boolean(kindOf(column).isText);
