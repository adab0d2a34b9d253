// How a table is built: its columns, keys, indexes, policies and triggers.
import { useEffect, useState, type ReactNode } from "react";
import { Failure, Icon, Section, Switch } from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { Exposure } from "./access";
import {
  defaultOf,
  isKey,
  readCatalogue,
  referencesOf,
  typeOf,
  type ForeignKey,
  type Table,
} from "./catalogue";
import { database, literal, look, run, type Refusal } from "./database";
import { DeleteDialog, Loading } from "./parts";
import { link, replace } from "./place";
import { begin, howTo } from "./queries";
import { nameOf } from "./rows";
import { ColumnDialog } from "./table_dialog";
import { ask } from "./tasks";

interface Trigger {
  id: number;
  table_id: number;
  name: string;
  definition: string;
}

const List = ({ titles, rows }: { titles: string[]; rows: ReactNode[][] }) => (
  <div className="list wide" tabIndex={0}>
    <table>
      <thead>
        <tr>
          {titles.map((title) => (
            <th key={title}>{title}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((cells, row) => (
          <tr key={row}>
            {cells.map((cell, column) => (
              <td key={column}>{cell}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);

const Code = ({ text }: { text?: string | null }) => (text ? <code>{text}</code> : null);

// A project's services keep their own tables here, and don't start without them.
const ofServices = ["auth", "storage", "realtime", "_realtime"];

const publication = "voveraze_realtime"; // of the tables whose changes Realtime tells

async function readMore(table: Table) {
  const [indexes, heard, triggers] = await Promise.all([
    look(
      "select i.relname as name, pg_get_indexdef(i.oid) as definition from pg_index x " +
        `join pg_class i on i.oid = x.indexrelid where x.indrelid = ${Number(table.id)} order by 1`,
    ),
    look(
      `select from pg_publication_tables where pubname = '${publication}' ` +
        `and schemaname = ${literal(table.schema)} and tablename = ${literal(table.name)}`,
    ),
    ask<Trigger[]>("GET", `${database}triggers?included_schemas=${encodeURIComponent(table.schema)}`),
  ]);
  return {
    indexes: indexes.rows as { name: string; definition: string }[],
    isHeard: heard.rows.length > 0,
    triggers: triggers.filter(({ table_id }) => table_id === table.id),
  };
}

// Whether programs that listen hear of changes to the rows.
function Heard({ table, isHeard, onChange }: { table: Table; isHeard: boolean; onChange: () => void }) {
  const { act, busy, failure } = useAction();
  const change = (deed: string) => `alter publication ${publication} ${deed} table ${nameOf(table)}`;
  return (
    <Section title="Realtime">
      <Switch
        label="Tell programs of changes to these rows"
        hint={
          <>
            Each hears of the rows that it may read. In a migration: <code>{change("add")}</code>
          </>
        }
        checked={isHeard}
        disabled={busy}
        onChange={(on) => act(() => run(change(on ? "add" : "drop")).then(onChange))}
      />
      <Failure text={failure} />
    </Section>
  );
}

// Begins with a section, such as "policies", where the address names one.
export function Structure({ table, section }: { table: Table; section?: string }) {
  const { value, failure, loading, reload } = useLoaded(() => readMore(table), [table]);
  const isRead = Boolean(value);
  useEffect(() => {
    if (isRead && section) document.getElementById(section)?.scrollIntoView();
  }, [isRead, section]);
  const [dialog, show] = useState<"column" | "deletion" | null>(null);
  const [others, setOthers] = useState(""); // views, keys and policies that are nothing without the table
  const remove = async () => {
    try {
      await run(`drop table ${nameOf(table)}${others && " cascade"}`);
    } catch (error) {
      const { code, detail } = (error as Refusal).more;
      if (code !== "2BP01" || !detail) throw error;
      return setOthers(detail.replace(/ depends on [^\n]*$/gm, ""));
    }
    await readCatalogue();
    replace(link("tables", table.schema));
  };
  const leading = referencesOf(table);
  const coming = table.relationships.filter((key) => !leading.includes(key));
  const isTable = table.kind === "table";
  const key = (key: ForeignKey, outwards: boolean) => {
    const [schema, name, there, here] = outwards
      ? [key.target_table_schema, key.target_table_name, key.target_columns, key.source_columns]
      : [key.source_schema, key.source_table_name, key.source_columns, key.target_columns];
    return [
      here.join(", "),
      <a href={link("tables", schema, name)}>
        {schema !== table.schema && schema + "."}
        {name} ({there.join(", ")})
      </a>,
      key.constraint_name,
    ];
  };
  return (
    <div className="structure">
      {loading && <Loading />}
      <Failure text={failure} />
      <Section title="Columns" hint={table.comment}>
        <List
          titles={["Name", "Type", "Null", "Default", "Check"]}
          rows={table.columns.map((column) => [
            <span className="named">
              {column.name} {isKey(table, column) && <Icon name="key" />}
            </span>,
            typeOf(column),
            column.is_nullable ? "yes" : "no",
            <Code
              text={column.is_identity ? "identity" : column.is_generated ? "generated" : defaultOf(column)}
            />,
            <Code text={column.check} />,
          ])}
        />
        {isTable && ofServices.includes(table.schema) && (
          <p className="hint">This table belongs to one of the project’s services, so it stays as it is.</p>
        )}
        {isTable && !ofServices.includes(table.schema) && (
          <div className="tools">
            <button onClick={() => show("column")}>
              <Icon name="plus" /> Add column
            </button>
            <button onClick={() => begin(`${howTo}alter table ${nameOf(table)}\n  alter column `)}>
              Change with SQL
            </button>
            <button className="danger" onClick={() => show("deletion")}>
              Delete table…
            </button>
          </div>
        )}
      </Section>
      {leading.length > 0 && (
        <Section title="Foreign keys">
          <List titles={["Column", "References", "Name"]} rows={leading.map((each) => key(each, true))} />
        </Section>
      )}
      {coming.length > 0 && (
        <Section title="Referenced by">
          <List titles={["Column", "From", "Name"]} rows={coming.map((each) => key(each, false))} />
        </Section>
      )}
      {value && isTable && (
        <>
          <Section title="Indexes">
            {value.indexes.length ? (
              <List
                titles={["Name", "Definition"]}
                rows={value.indexes.map(({ name, definition }) => [name, <Code text={definition} />])}
              />
            ) : (
              <p className="hint">None.</p>
            )}
          </Section>
          <Section
            id="policies"
            title="Policies"
            hint={`Row-level security is ${table.rls_enabled ? "on" : "off"}.`}
          >
            <Exposure place={table} whole />
          </Section>
          {!ofServices.includes(table.schema) && (
            <Heard table={table} isHeard={value.isHeard} onChange={reload} />
          )}
          {value.triggers.length > 0 && (
            <Section title="Triggers">
              <List
                titles={["Name", "Definition"]}
                rows={value.triggers.map(({ name, definition }) => [name, <Code text={definition} />])}
              />
            </Section>
          )}
        </>
      )}
      {dialog === "column" && <ColumnDialog table={table} onClose={() => show(null)} />}
      {dialog === "deletion" && (
        <DeleteDialog
          key={others} // asks anew
          title={`Delete “${table.name}”?`}
          onDelete={remove}
          onClose={() => show(null)}
        >
          <p>All its rows go, too{others && ", and what needs them:"}</p>
          {others && <pre className="whole">{others}</pre>}
        </DeleteDialog>
      )}
    </div>
  );
}
