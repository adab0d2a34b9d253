// The rows of a table: looked through, filtered, sorted and changed.
import { useEffect, useMemo, useState } from "react";
import { Failure, Icon } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { Exposure } from "./access";
import { isKey, readCatalogue, referencesOf, typeOf, type ForeignKey, type Table } from "./catalogue";
import { isText, kindOf } from "./column_types";
import type { Row } from "./database";
import { Grid, ValueDialog } from "./grid";
import { DeleteDialog, Loading } from "./parts";
import { link, replace } from "./place";
import { RowEditor } from "./row_editor";
import {
  addressOf,
  addressOfRow,
  deleteRows,
  member,
  operators,
  partOf,
  readRows,
  takesValue,
  wantedIn,
  type Filter,
  type Wanted,
} from "./rows";

// Tells what was typed once somebody pauses.
function Typed({ value, onChange }: { value: string; onChange: (value: string) => void }) {
  const [text, setText] = useState(value);
  useEffect(() => setText(value), [value]);
  useEffect(() => {
    const timer = setTimeout(() => text !== value && onChange(text), 150);
    return () => clearTimeout(timer);
  });
  return (
    <input
      aria-label="Value"
      value={text}
      onChange={(event) => setText(event.target.value)}
      autoFocus={!value}
    />
  );
}

interface FiltersProps {
  table: Table;
  filters: Filter[];
  onChange: (filters: Filter[]) => void;
}

function Filters({ table, filters, onChange }: FiltersProps) {
  const set = (index: number, change: Partial<Filter>) =>
    onChange(filters.map((filter, at) => (at === index ? { ...filter, ...change } : filter)));
  return filters.map(({ column, operator, value }, index) => (
    <div key={index} className="filter" role="group" aria-label={`Filter ${index + 1}`}>
      <select
        aria-label="Column"
        value={column}
        onChange={(event) => set(index, { column: event.target.value })}
      >
        {table.columns.map(({ name }) => (
          <option key={name}>{name}</option>
        ))}
      </select>
      <select
        aria-label="Comparison"
        value={operator}
        onChange={(event) => set(index, { operator: event.target.value })}
      >
        {Object.keys(operators).map((operator) => (
          <option key={operator}>{operator}</option>
        ))}
      </select>
      {takesValue(operator) && <Typed value={value} onChange={(value) => set(index, { value })} />}
      <button
        className="quiet"
        aria-label="Remove filter"
        onClick={() => onChange(filters.filter((_, at) => at !== index))}
      >
        <Icon name="close" />
      </button>
    </div>
  ));
}

// From a row to the one that a foreign key refers to.
const leadOf = (table: Table, key: ForeignKey) => ({
  title: `Show it in ${key.target_table_name}`,
  address(row: Row) {
    const { known, address } = addressOf(
      key,
      (column) => row[member(table.columns.findIndex(({ name }) => name === column))],
    );
    return known ? address : null;
  },
});

export function TableRows({ table, part }: { table: Table; part?: string }) {
  const wanted = useMemo(() => wantedIn(part, table), [part, table]);
  const want = (wanted: Wanted) => replace(link("tables", table.schema, table.name, ...partOf(wanted)));
  const [edited, edit] = useState<{ row: Row | null; column: number } | null>(null);
  const [shown, show] = useState<{ row: Row; column: number } | null>(null); // of a view
  const [[from, to], select] = useState([0, 0]); // the rows that are chosen
  const [leaving, setLeaving] = useState<Row[] | null>(null); // once somebody agrees
  const [deleted, setDeleted] = useState(0);
  const { filters, order } = wanted;
  const [written, setWritten] = useState<{ key: Row; before: unknown }>(); // and what was shown then
  useEffect(() => setWritten(undefined), [wanted]);
  const [viewer, setViewer] = useState(""); // who sees them, if it isn't the user himself
  const {
    value: latest,
    failure,
    loading,
    reload,
  } = useLoaded((signal) => readRows(table, wanted, viewer, signal), [table, wanted, viewer]);
  const isOther = latest?.viewer !== viewer || (failure && latest.wanted !== wanted);
  const value = isOther ? undefined : latest; // neither what somebody else sees nor what was asked before a failure
  const editable = table.kind === "table" && !viewer;
  const references = referencesOf(table);
  const columns = table.columns.map((column, index) => {
    const key = references.find(({ source_columns }) => source_columns.includes(column.name));
    return {
      member: member(index),
      title: column.name,
      icon: isKey(table, column) ? ("key" as const) : key && ("refers" as const),
      hint: typeOf(column) + (key ? `, references ${key.target_table_name}` : ""),
      lead: key && leadOf(table, key),
      isNumber: kindOf(column).isNumber,
      order:
        order?.column === column.name
          ? order.descending
            ? ("descending" as const)
            : ("ascending" as const)
          : undefined,
    };
  });
  // Where people begin to type: not in what the database fills in.
  const first = Math.max(
    0,
    table.columns.findIndex(({ default_value, is_identity }) => !default_value && !is_identity),
  );
  const searched = table.columns.find(isText) ?? table.columns[0]!;
  const sort = (index: number) => {
    const column = table.columns[index]!.name;
    const next =
      order?.column !== column
        ? { column, descending: false }
        : order.descending
          ? null
          : { column, descending: true };
    want({ ...wanted, order: next, starts: [0] });
  };
  const guess = table.live_rows_estimate ?? 0;
  const refresh = () => {
    readCatalogue(); // others may have changed its columns
    reload();
  };
  const close = () => {
    setLeaving(null);
    reload(); // rows that can't be deleted have been changed elsewhere
  };
  const elsewhere =
    written &&
    latest !== written.before &&
    !value?.rows.some((row) => Object.entries(written.key).every(([member, text]) => row[member] === text));
  const last = value ? value.first + value.rows.length : 0;
  const selected = value?.rows.slice(from, to + 1) ?? [];

  return (
    <>
      <div className="tools">
        {editable && (
          <button onClick={() => edit({ row: null, column: -1 })}>
            <Icon name="plus" /> Insert row
          </button>
        )}
        <button
          onClick={() =>
            want({
              ...wanted,
              filters: [...filters, { column: searched.name, operator: "contains", value: "" }],
            })
          }
        >
          Filter
        </button>
        <button className="quiet" aria-label="Reload" title="Reload" onClick={refresh}>
          <Icon name="again" />
        </button>
        {editable && selected.length > 1 && (
          <button className="danger" onClick={() => setLeaving(selected)}>
            Delete {selected.length} rows…
          </button>
        )}
        {value && (
          <div className="pages">
            <span role="status">
              {value.first || value.more
                ? `Rows ${(value.first + 1).toLocaleString()} to ${last.toLocaleString()}`
                : (["No rows", "1 row"][last] ?? `${last} rows`)}
              {value.more && !filters.length && guess > last && ` of about ${guess.toLocaleString()}`}
            </span>
            {(value.first > 0 || value.more) && (
              <>
                <button
                  className="quiet"
                  aria-label="Previous rows"
                  disabled={!value.first}
                  onClick={() => want({ ...wanted, starts: value.starts.slice(0, -1) })}
                >
                  <Icon name="back" />
                </button>
                <button
                  className="quiet"
                  aria-label="Next rows"
                  disabled={!value.more}
                  onClick={() => want({ ...wanted, starts: [...value.starts, last] })}
                >
                  <Icon name="next" />
                </button>
              </>
            )}
          </div>
        )}
      </div>
      <Filters
        table={table}
        filters={filters}
        onChange={(filters) => want({ ...wanted, filters, starts: [0] })}
      />
      <Exposure place={table} viewer={viewer} onView={setViewer} onChange={reload} />
      {elsewhere && (
        <p className="hint" role="status">
          The row was saved, but isn’t among these. <a href={addressOfRow(table, written.key)}>Show it</a>
        </p>
      )}
      <Failure text={loading ? "" : failure} />
      {value && (
        <Grid
          key={`${value.first} ${deleted}`}
          label={table.name}
          columns={columns}
          rows={value.rows}
          editable={editable}
          onSort={sort}
          onSelect={(first, last) => select([first, last])}
          onOpen={(row, column) => (editable ? edit : show)({ row: value.rows[row]!, column })}
        />
      )}
      {value?.rows.length === 0 && !filters.length && editable && (
        <div className="nothing">
          <p>This table is empty.</p>
          <button className="primary" onClick={() => edit({ row: null, column: -1 })}>
            <Icon name="plus" /> Insert the first row
          </button>
        </div>
      )}
      {loading && <Loading />}
      {leaving && (
        <DeleteDialog
          title={`Delete ${leaving.length} rows?`}
          onDelete={async () => {
            await deleteRows(table, leaving);
            setDeleted(deleted + 1);
            close();
          }}
          onClose={close}
        />
      )}
      {shown && (
        <ValueDialog
          column={columns[Math.max(0, shown.column)]!.title}
          value={shown.row[member(Math.max(0, shown.column))]}
          onClose={() => show(null)}
        />
      )}
      {edited && (
        <RowEditor
          table={table}
          row={edited.row}
          column={edited.column < 0 ? first : edited.column}
          onClose={(changed, key) => {
            edit(null);
            setWritten(key && { key, before: latest });
            if (changed) reload();
          }}
        />
      )}
    </>
  );
}
