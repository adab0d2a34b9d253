// A new table, or a new column of one.
import { useId, useState, type KeyboardEvent } from "react";
import { Field, Icon, Switch } from "../src/parts/parts";
import { useCatalogue, type Table } from "./catalogue";
import { literal, name } from "./database";
import { link } from "./place";
import { nameOf } from "./rows";
import { SqlDialog } from "./sql_dialog";

interface Column {
  key: number;
  name: string;
  type: string;
  value: string; // the default
  isNullable: boolean;
  isKey: boolean;
}

const nextNumber = "next number";

// The usual types, with what else than a value they can begin with.
const types: Record<string, string[]> = {
  text: [],
  bigint: [nextNumber],
  integer: [nextNumber],
  numeric: [],
  boolean: ["true", "false"],
  date: ["current_date"],
  timestamptz: ["now()"],
  uuid: ["gen_random_uuid()", "auth.uid()"],
  jsonb: [],
};

const isNumber = (type: string) => /^(bigint|integer|numeric)$/.test(type);

function defaultOf({ type, value }: Column) {
  if (!value) return "";
  if (value === nextNumber && types[type]?.includes(value)) return " generated always as identity";
  const isSql = types[type]?.includes(value) || (isNumber(type) && /^-?\d+(\.\d+)?$/.test(value));
  return ` default ${isSql ? value : literal(value)}`;
}

// Tables whose rows a column can refer to, by what stands for that in place of a type.
type Targets = Map<string, { table: Table; type: string }>;

const useTargets = (schema: string): Targets =>
  new Map(
    (useCatalogue().tables ?? [])
      .filter((table) => table.schema === schema || nameOf(table) === "auth.users")
      .filter(({ kind, primary_keys }) => kind === "table" && primary_keys.length === 1)
      .map((table) => {
        const type = table.columns.find(({ name }) => name === table.primary_keys[0]!.name)!.declared_type;
        return [`references ${table.schema === schema ? name(table.name) : nameOf(table)}`, { table, type }];
      }),
  );

function definitionOf(column: Column, targets: Targets) {
  const target = targets.get(column.type);
  const type = target?.type ?? column.type;
  return (
    `${name(column.name.trim() || "new_column")} ${type}${defaultOf({ ...column, type })}` +
    (column.isNullable || column.isKey ? "" : " not null") +
    (target ? ` references ${nameOf(target.table)}` : "")
  );
}

function sqlOf(table: string, columns: Column[], targets: Targets, guarded: boolean) {
  const named = columns.filter((column) => column.name.trim());
  const lines = named.map((column) => definitionOf(column, targets));
  const keys = named.filter(({ isKey }) => isKey).map((key) => name(key.name.trim()));
  if (keys.length) lines.push(`primary key (${keys.join(", ")})`);
  return (
    `create table ${table} (${lines.map((line) => "\n  " + line).join(",")}\n);\n` +
    (guarded ? `\nalter table ${table} enable row level security;\n` : "")
  );
}

let last = 0;
const newColumn = (): Column => ({
  key: ++last,
  name: "",
  type: "text",
  value: "",
  isNullable: true,
  isKey: false,
});

interface ColumnFieldsProps {
  column: Column;
  targets: Targets;
  onChange: (column: Column) => void;
  onRemove?: () => void; // where there are others
}

function ColumnFields({ column, targets, onChange, onRemove }: ColumnFieldsProps) {
  const id = useId();
  const { name, type, value, isNullable, isKey } = column;
  const offeredFor = (type: string) => types[targets.get(type)?.type ?? type] ?? [];
  const change = (changes: Partial<Column>) => onChange({ ...column, ...changes });
  const changeType = (type: string) => {
    const fits = !offeredFor(column.type).includes(value);
    change({ type, value: fits ? value : isKey ? (offeredFor(type)[0] ?? "") : "" });
  };
  return (
    <div className="column" role="group" aria-label={name || "New column"}>
      <label>
        <span>Name</span>
        <input
          value={name}
          onChange={({ target }) => change({ name: target.value })}
          required
          pattern=".*\S.*"
          maxLength={63}
          autoComplete="off"
          spellCheck={false}
          autoFocus={!name}
        />
      </label>
      <label>
        <span>Type</span>
        <select value={type} onChange={({ target }) => changeType(target.value)}>
          {[...Object.keys(types), ...targets.keys()].map((type) => (
            <option key={type}>{type}</option>
          ))}
        </select>
      </label>
      <label>
        <span>Default</span>
        <input
          value={value}
          onChange={({ target }) => change({ value: target.value })}
          list={id}
          autoComplete="off"
          spellCheck={false}
        />
      </label>
      <datalist id={id}>
        {offeredFor(type).map((each) => (
          <option key={each}>{each}</option>
        ))}
      </datalist>
      {onRemove && (
        <label>
          <span>Key</span>
          <input
            type="checkbox"
            checked={isKey}
            onChange={({ target }) => change({ isKey: target.checked })}
          />
        </label>
      )}
      <label>
        <span>Nullable</span>
        <input
          type="checkbox"
          checked={isNullable && !isKey}
          disabled={isKey}
          onChange={({ target }) => change({ isNullable: target.checked })}
        />
      </label>
      {onRemove && (
        <button type="button" className="quiet" aria-label={`Remove ${name || "column"}`} onClick={onRemove}>
          <Icon name="close" />
        </button>
      )}{" "}
    </div>
  );
}

export function TableDialog({ schema, onClose }: { schema: string; onClose: () => void }) {
  const targets = useTargets(schema);
  const [table, setTable] = useState("");
  const [guarded, setGuarded] = useState(true);
  const [columns, setColumns] = useState(() => [
    { ...newColumn(), name: "id", type: "bigint", value: nextNumber, isKey: true },
    newColumn(),
  ]);
  const add = () => setColumns([...columns, newColumn()]);
  const press = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !(event.target as Element).matches("input")) return;
    event.preventDefault(); // it would create half a table
    add();
  };
  const whole = `${name(schema)}.${name(table.trim() || "new_table")}`;
  return (
    <SqlDialog
      title={schema === "public" ? "New table" : `New table in ${schema}`}
      deed="Create table"
      sql={sqlOf(whole, columns, targets, guarded)}
      onDone={() => {
        onClose();
        location.hash = link("tables", schema, table.trim());
      }}
      onClose={onClose}
    >
      <Field label="Name" value={table} onChange={setTable} required pattern=".*\S.*" maxLength={63} />
      <fieldset className="columns" onKeyDown={press}>
        <legend>Columns</legend>
        {columns.map((column, index) => (
          <ColumnFields
            key={column.key}
            column={column}
            targets={targets}
            onChange={(next) => setColumns(columns.map((column, at) => (at === index ? next : column)))}
            onRemove={() => setColumns(columns.filter((_, at) => at !== index))}
          />
        ))}
        <button type="button" onClick={add}>
          <Icon name="plus" /> Add column
        </button>
      </fieldset>
      <Switch
        label="Row-level security"
        hint={
          guarded
            ? "The API shows the rows only to the service key, until you allow more."
            : "Anyone with the anonymous key, which web pages contain, can read and change the rows."
        }
        checked={guarded}
        onChange={setGuarded}
      />
    </SqlDialog>
  );
}

export function ColumnDialog({ table, onClose }: { table: Table; onClose: () => void }) {
  const targets = useTargets(table.schema);
  const [column, setColumn] = useState(newColumn);
  return (
    <SqlDialog
      title={`New column in ${table.name}`}
      deed="Add column"
      sql={`alter table ${nameOf(table)}\n  add ${definitionOf(column, targets)};\n`}
      onDone={onClose}
      onClose={onClose}
    >
      <div className="columns">
        <ColumnFields column={column} targets={targets} onChange={setColumn} />
      </div>
    </SqlDialog>
  );
}
