// One row of a table, to be changed, added or deleted.
import {
  useEffect,
  useId,
  useRef,
  useState,
  type FormEvent,
  type KeyboardEvent,
  type MouseEvent,
} from "react";
import { Button, Choice, Copy, Dialog, Field, Icon, sizeText } from "../shared/parts/parts";
import { useLatest, useLoaded } from "../shared/parts/tasks";
import {
  defaultOf,
  isKey,
  isOwner,
  referencesOf,
  targetOf,
  typeOf,
  useCatalogue,
  type Column,
  type ForeignKey,
  type Table,
} from "./catalogue";
import { isText, kindOf } from "./column_types";
import { Refusal, type Row } from "./database";
import { readable } from "./grid";
import { DialogEnd, Fault } from "./parts";
import {
  addressOf,
  columnsOf,
  deleteRows,
  exampleOfTime,
  insertRow,
  isWritable,
  member,
  readReferenced,
  unambiguous,
  updateRow,
  type Referenced,
  type Values,
} from "./rows";

type Value = string | null | undefined; // undefined: what the database puts there by itself

interface ValueProps {
  table: Table;
  column: Column;
  value: Value;
  valueOf: (column: string) => Value; // of the others, too
  onChange: (value: Value) => void;
  isNew: boolean;
  name: string; // of the field
  wrong: boolean;
}

const none = "\0"; // chosen for null, as no other value can be that

// Where a column has the user who adds the row, but refers to no table.
const toUser = (table: Table, { name }: Column): ForeignKey => ({
  constraint_name: "",
  source_schema: table.schema,
  source_table_name: table.name,
  source_columns: [name],
  target_table_schema: "auth",
  target_table_name: "users",
  target_columns: ["id"],
});

const keyOf = (table: Table, column: Column) =>
  referencesOf(table).find(({ source_columns }) => source_columns.includes(column.name)) ??
  (isOwner(column) ? toUser(table, column) : undefined);

// The table and the column to which a key leads by itself.
function targetsOf(key?: ForeignKey) {
  const table = key?.target_columns.length === 1 ? targetOf(key) : undefined;
  const column = table?.columns.find(({ name }) => name === key!.target_columns[0]);
  return table && column ? { table, column } : undefined;
}

// Who typed an email address, or another name of a row, means that one.
function rowNamed(text: Value, rows: Referenced[]) {
  const named = rows.filter(({ label }) => label === text);
  return named.length === 1 && !rows.some(({ value }) => value === text) ? named[0]!.value : undefined;
}

const longestName = 100;

const columnOf = (table: Table, name: string) => table.columns.find((column) => column.name === name)!;

// Such names are typed until the row is saved.
const withRows = (table: Table, changes: Values): Promise<Values> =>
  Promise.all(
    changes.map(async ([name, value]): Promise<Values[number]> => {
      const column = columnOf(table, name);
      const target = targetsOf(keyOf(table, column));
      if (!target || !value || value.length > longestName) return [name, value && unambiguous(column, value)];
      const rows = await readReferenced(target.table, target.column, value).catch(() => []);
      return [name, rowNamed(value, rows) ?? value];
    }),
  );

// What the database said against one of these values, for people who don't know how it writes that.
function explain({ message, more }: Refusal, table: Table, values: Values) {
  for (const [name, value] of values) {
    const column = columnOf(table, name);
    const target = targetsOf(keyOf(table, column));
    if (target && more.code === "22P02")
      return { name, failure: new Refusal(`There is no “${value}” in ${target.table.name}.`, {}) };
    if (kindOf(column).isTime && /^2200[78]$/.test(more.code ?? ""))
      return { name, failure: new Refusal(message, { hint: exampleOfTime }) };
  }
  return null;
}

const width = 56; // letters in a line of the dialog

const linesOf = (text: string) =>
  text.split("\n").reduce((lines, line) => lines + Math.max(1, Math.ceil(line.length / width)), 0);

// The rows that a column with such a key may refer to, for what is typed there.
function useReferenced(key: ForeignKey | undefined, text: string) {
  useCatalogue(); // which says what there is
  const target = targetsOf(key);
  const [id, column] = [target?.table.id, target?.column.name];
  const [typed, type] = useState(text);
  const [begun, begin] = useState(Boolean(text));
  useEffect(() => {
    const timer = setTimeout(() => type(text), 150);
    return () => clearTimeout(timer);
  }, [text]);
  const { value: rows = [] } = useLoaded(
    async (signal) => (begun && target ? readReferenced(target.table, target.column, typed, signal) : []),
    [begun, id, column, typed],
  );
  return { rows, begin: () => begin(true) };
}

function ValueField({ table, column, value, valueOf, onChange, isNew, name, wrong }: ValueProps) {
  const [isLong] = useState(() => kindOf(column).isLong || linesOf((value ?? "").slice(0, readable)) > 1);
  const [isHuge, setHuge] = useState((value ?? "").length > readable);
  const isUser = isOwner(column); // by default whoever is signed in, which nobody is here
  const key = keyOf(table, column);
  const target = key?.target_columns[key.source_columns.indexOf(column.name)];
  const referenced = useReferenced(key, (value ?? "").slice(0, longestName));
  const meant = referenced.rows.find((row) => row.value === value)?.label;
  const [isTyping, setTyping] = useState(false);
  const named = value && !isTyping ? rowNamed(value, referenced.rows) : undefined;
  const choose = useLatest(() => named && onChange(named));
  useEffect(() => void choose(), [choose, named]);
  const list = useId();
  const byItself = isUser ? null : (defaultOf(column) ?? (column.is_identity ? "next number" : null));
  const choices = kindOf(column).values ?? (column.data_type === "ARRAY" ? [] : column.enums);
  const hint = (
    <>
      {typeOf(column)}
      {isKey(table, column) && ", primary key"}
      {!column.is_nullable && !isKey(table, column) && !(isNew && byItself) && ", required"}
      {key && (
        <>
          {", references "}
          <a
            target="_blank" // since this may hold changes
            href={addressOf(key, valueOf).address}
          >
            {key.target_table_name}.{target}
          </a>
          {meant && `: ${meant}`}
        </>
      )}
      {isNew &&
        isUser &&
        !value &&
        ". Nobody is signed in here: " +
          (key?.target_table_schema === "auth"
            ? "type an email address."
            : `choose from ${key!.target_table_name}.`)}
      {column.comment && ` – ${column.comment}`}
    </>
  );
  const common = { label: column.name, name, hint, "aria-invalid": wrong };
  const nothing = isNew ? undefined : null;
  if (choices.length && isWritable(column)) {
    const options = choices.map((choice): [string, string] => [choice, choice]);
    const unsaid = isNew && (byItself ?? (column.is_nullable ? null : "Choose…"));
    if (column.is_nullable) options.unshift([none, "null"]);
    if (unsaid) options.unshift(["", unsaid]);
    return (
      <Choice
        {...common}
        value={value ?? (value === undefined && unsaid ? "" : none)}
        options={options}
        onChange={(value) => onChange(value === none ? null : value || undefined)}
      />
    );
  }
  if (isHuge)
    return (
      <Field
        {...common}
        lines
        rows={4}
        readOnly
        value={value!.slice(0, 1000)}
        onChange={() => {}}
        hint={`The beginning of ${sizeText(value!.length)}`}
      >
        <Copy what={column.name} text={() => value!} />
        {isWritable(column) && (
          <button
            type="button"
            onClick={() => {
              setHuge(false);
              onChange("");
            }}
          >
            Replace
          </button>
        )}
      </Field>
    );
  const missing = byItself ?? (column.is_nullable ? (isUser ? "nobody" : "null") : "");
  const placeholder = value === null ? "null" : value === undefined ? missing : "empty string";
  const clear = ({ currentTarget }: MouseEvent) => {
    currentTarget.parentElement!.querySelector<HTMLElement>("input, textarea")!.focus(); // as the button goes
    onChange(null);
  };
  return (
    <Field
      {...common}
      placeholder={placeholder}
      readOnly={!isWritable(column)}
      lines={isLong}
      rows={isLong ? Math.min(12, linesOf(value ?? "")) : undefined}
      value={value ?? ""}
      onChange={(text) => onChange(text || isText(column) ? text : nothing)}
      onFocus={() => {
        referenced.begin();
        setTyping(true);
      }}
      onBlur={() => setTyping(false)}
      list={referenced.rows.length ? list : undefined}
    >
      {referenced.rows.length > 0 && (
        <datalist id={list}>
          {referenced.rows.map(({ value, label }) => (
            <option key={value} value={value} label={label ?? undefined} />
          ))}
        </datalist>
      )}
      {column.is_nullable && isWritable(column) && value === "" && (
        <button
          type="button"
          className="quiet"
          title="Set to null"
          aria-label={`Set ${column.name} to null`}
          onClick={clear}
        >
          <Icon name="close" />
        </button>
      )}
    </Field>
  );
}

interface RowEditorProps {
  table: Table;
  row: Row | null; // null: a new one
  column: number; // to begin with
  onClose: (changed: boolean, key?: Row) => void; // of the row that was written
}

export function RowEditor({ table, row, column, onClose }: RowEditorProps) {
  const [typed, setTyped] = useState(new Map<string, Value>()); // by column
  const [failure, setFailure] = useState<Refusal | null>(null);
  const [wrong, setWrong] = useState<string[]>([]); // columns
  const [busy, setBusy] = useState(false);

  const before = (index: number) => (row ? (row[member(index)] as string | null) : undefined);
  const valueOf = (index: number) => {
    const { name } = table.columns[index]!;
    return typed.has(name) ? typed.get(name) : before(index);
  };
  const changes: Values = table.columns.flatMap(({ name }, index) => {
    const value = valueOf(index);
    return value === undefined || value === before(index) ? [] : [[name, value]];
  });
  const run = async (action: () => Promise<Row | undefined>) => {
    setBusy(true);
    setFailure(null);
    setWrong([]);
    try {
      onClose(true, await action());
    } catch (error) {
      const refusal = error as Refusal;
      const wrong = refusal.more ? await columnsOf(refusal, table, changes).catch(() => []) : [];
      const known = explain(
        refusal,
        table,
        changes.filter(([name]) => wrong.includes(name)),
      );
      setFailure(known?.failure ?? refusal);
      setWrong(known ? [known.name] : wrong);
      setBusy(false);
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!row) run(async () => insertRow(table, await withRows(table, changes)));
    else if (changes.length) run(async () => updateRow(table, row, await withRows(table, changes)));
    else onClose(false);
  };

  const form = useRef<HTMLFormElement>(null);
  const go = (index: number) => {
    const field = form.current!.elements.namedItem(member(index));
    if (!(field instanceof HTMLElement)) return;
    field.focus();
    field.scrollIntoView({ block: "center" }); // else the buttons might lie over it
  };
  useEffect(() => go(column), [column]);
  const firstWrong = table.columns.findIndex(({ name }) => wrong.includes(name));
  useEffect(() => {
    if (wrong.length) go(firstWrong);
  }, [wrong, firstWrong]);
  const press = (event: KeyboardEvent) => {
    if (event.key !== "Enter") return;
    if (event.ctrlKey || event.metaKey) form.current!.requestSubmit();
    else if (event.target instanceof HTMLInputElement) event.preventDefault(); // it would save half a row
  };

  return (
    <Dialog
      title={row ? `Edit row of ${table.name}` : `New row in ${table.name}`}
      unsaved={changes.length > 0}
      onClose={() => onClose(false)}
    >
      <form ref={form} className="values" onSubmit={submit} onKeyDown={press}>
        {table.columns.map((each, index) => (
          <ValueField
            key={each.name}
            table={table}
            column={each}
            value={valueOf(index)}
            valueOf={(column) => valueOf(table.columns.findIndex(({ name }) => name === column))}
            onChange={(value) => setTyped((typed) => new Map(typed).set(each.name, value))}
            isNew={!row}
            name={member(index)}
            wrong={wrong.includes(each.name)}
          />
        ))}
        <div className="end">
          {failure && <Fault failure={failure} about={wrong.join(", ")} />}
          <DialogEnd
            busy={busy}
            what="row"
            onDelete={row ? () => run(() => deleteRows(table, [row])) : undefined}
          >
            <Button className="primary" busy={busy} title="Ctrl+Enter">
              {row ? "Save" : "Insert"}
            </Button>
            <button type="button" onClick={() => onClose(false)}>
              Cancel
            </button>
            <span className="hint">Ctrl+Enter {row ? "saves" : "inserts"}</span>
          </DialogEnd>
        </div>
      </form>
    </Dialog>
  );
}
