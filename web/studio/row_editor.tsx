// One row of a table, to be changed, added or deleted.
import { useEffect, useRef, useState, type FormEvent, type KeyboardEvent, type MouseEvent } from "react";
import { Button, Dialog, Field, Icon } from "../src/parts";
import { isKey, referencesOf, typeOf, type Column, type Table } from "./catalogue";
import type { Refusal, Row } from "./database";
import { Choice, DialogEnd, Fault } from "./parts";
import { link } from "./place";
import { deleteRows, insertRow, isText, isWritable, member, updateRow, type Values } from "./rows";

interface ValueProps {
  table: Table;
  column: Column;
  value: string | null | undefined; // undefined: what the database puts there by itself
  onChange: (value: string | null | undefined) => void;
  isNew: boolean;
  name: string; // of the field
}

function Value({ table, column, value, onChange, isNew, name }: ValueProps) {
  const key = referencesOf(table).find(({ source_columns }) => source_columns.includes(column.name));
  const target = key?.target_columns[key.source_columns.indexOf(column.name)];
  const byItself = column.default_value ?? (column.is_identity ? "next number" : null);
  const choices =
    column.format === "bool" ? ["true", "false"] : column.data_type === "ARRAY" ? [] : column.enums;
  const hint = (
    <>
      {typeOf(column)}
      {isKey(table, column) && ", primary key"}
      {!column.is_nullable && !isKey(table, column) && ", required"}
      {key && (
        <>
          {", references "}
          <a
            target="_blank" // since this may hold changes
            href={link(
              "tables",
              key.target_table_schema,
              key.target_table_name,
              ...(value ? [target!, value] : []),
            )}
          >
            {key.target_table_name}.{target}
          </a>
        </>
      )}
      {column.comment && ` – ${column.comment}`}
    </>
  );
  const placeholder = value === null ? "null" : value === undefined ? (byItself ?? "null") : "empty string";
  const common = { label: column.name, name, hint };
  const nothing = isNew ? undefined : null;
  const type = (text: string) => onChange(text || isText(column) ? text : nothing);
  if (choices.length && isWritable(column)) {
    const options = choices.map((choice): [string, string] => [choice, choice]);
    if (isNew || column.is_nullable) options.unshift(["", placeholder]);
    return (
      <Choice
        {...common}
        value={value ?? ""}
        options={options}
        onChange={(value) => onChange(value || nothing)}
      />
    );
  }
  const clear = ({ currentTarget }: MouseEvent) => {
    currentTarget.parentElement!.querySelector<HTMLElement>("input, textarea")!.focus(); // as the button goes
    onChange(null);
  };
  const long = /^(text|jsonb?|xml)$/.test(column.format) || (value ?? "").includes("\n");
  return (
    <Field
      {...common}
      placeholder={placeholder}
      readOnly={!isWritable(column)}
      lines={long}
      rows={long ? Math.min(12, (value ?? "").split("\n").length) : undefined}
      value={value ?? ""}
      onChange={type}
    >
      {column.is_nullable && isWritable(column) && typeof value === "string" && (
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
  onClose: (changed: boolean) => void;
}

export function RowEditor({ table, row, column, onClose }: RowEditorProps) {
  const [values, setValues] = useState<Record<string, string | null | undefined>>({});
  const [failure, setFailure] = useState<Refusal | null>(null);
  const [busy, setBusy] = useState(false);

  const before = (index: number) => (row ? (row[member(index)] as string | null) : undefined);
  const changes: Values = {};
  table.columns.forEach(({ name }, index) => {
    const value = values[name];
    if (value !== undefined && value !== before(index)) changes[name] = value;
  });
  const run = async (action: () => Promise<unknown>) => {
    setBusy(true);
    setFailure(null);
    try {
      await action();
      onClose(true);
    } catch (error) {
      setFailure(error as Refusal);
      setBusy(false);
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!row) run(() => insertRow(table, changes));
    else if (Object.keys(changes).length) run(() => updateRow(table, row, changes));
    else onClose(false);
  };
  const close = () => onClose(false);

  const form = useRef<HTMLFormElement>(null);
  useEffect(() => {
    const field = form.current!.elements.namedItem(member(column));
    if (field instanceof HTMLElement) field.focus();
  }, []);
  const press = (event: KeyboardEvent) => {
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) form.current!.requestSubmit();
  };

  return (
    <Dialog title={row ? `Edit row of ${table.name}` : `New row in ${table.name}`} onClose={close}>
      <form ref={form} className="values" onSubmit={submit} onKeyDown={press}>
        {table.columns.map((each, index) => (
          <Value
            key={each.name}
            table={table}
            column={each}
            value={each.name in values ? values[each.name] : before(index)}
            onChange={(value) => setValues({ ...values, [each.name]: value })}
            isNew={!row}
            name={member(index)}
          />
        ))}
        <div className="end">
          {failure && <Fault failure={failure} />}
          <DialogEnd
            busy={busy}
            what="row"
            onDelete={row ? () => run(() => deleteRows(table, [row])) : undefined}
          >
            <Button className="primary" busy={busy}>
              {row ? "Save" : "Insert"}
            </Button>
            <button type="button" onClick={close}>
              Cancel
            </button>
          </DialogEnd>
        </div>
      </form>
    </Dialog>
  );
}
