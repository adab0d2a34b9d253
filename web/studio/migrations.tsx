// Changes to the database that are kept in their order, so that they can be made elsewhere, too.
import type { EditorView } from "@codemirror/view";
import { useEffect, useRef, useState, type FormEvent } from "react";
import { Button, Failure, Field, Icon, Title } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { Progress } from "../shared/parts/state";
import { readCatalogue } from "./catalogue";
import { literal, refusal, run, type Refusal } from "./database";
import { send } from "../shared/backend/request";
import { Editor, markFault, takeText } from "./editor";
import { Fault, Time } from "./parts";
import { project, type SectionProps } from "./place";
import { draftOf, keepDraft } from "./queries";
import { ask, shared, signedIn } from "./tasks";

const address = `/api/v1/projects/${project}/database/migrations`;

interface Migration {
  version: string; // "20261231210547102571": when it was applied
  name: string | null;
}

function timeOf({ version }: Migration) {
  const parts = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)/.exec(version)?.slice(1).map(Number);
  if (!parts) return null;
  const [year, month, ...rest] = parts;
  return new Date(Date.UTC(year!, month! - 1, ...rest));
}

function Applied({ migration }: { migration: Migration }) {
  const [open, setOpen] = useState(false);
  const { value, failure } = useLoaded(
    async (signal) => {
      if (!open) return null;
      const found = await run(
        "select array_to_string(statements, e'\\n') as text from voveraze_migrations.schema_migrations " +
          `where version = ${literal(migration.version)}`,
        signal,
        { read_only: true, table: { schema: "voveraze_migrations", name: "schema_migrations" } },
      );
      return (found.rows[0]?.text as string) ?? "";
    },
    [open],
  );
  const time = timeOf(migration);
  return (
    <li>
      <details onToggle={(event) => setOpen(event.currentTarget.open)}>
        <summary>
          <span>{migration.name || "Untitled"}</span>
          <span className="hint">{time ? <Time at={time} /> : migration.version}</span>
        </summary>
        <Failure text={failure} />
        {typeof value === "string" && (
          <pre className="whole" tabIndex={0}>
            {value}
          </pre>
        )}
      </details>
    </li>
  );
}

// The new migration. It goes on, and stays, while somebody looks something up elsewhere.
const next = shared({
  name: draftOf("migration name") ?? "",
  sql: draftOf("migration") ?? "",
  written: 0, // how often the editor got another text than what was typed
  running: null as AbortController | null,
  ended: 0, // how often one has
  stopped: false,
  fault: null as Refusal | null,
});
const change = (changes: Partial<ReturnType<typeof next.get>>) => {
  next.set({ ...next.get(), ...changes });
  const { name, sql } = next.get();
  keepDraft("migration name", name || null);
  keepDraft("migration", sql || null);
};

async function apply() {
  const { name, sql, running, written } = next.get();
  if (running || !sql.trim()) return;
  const control = new AbortController();
  change({ running: control, stopped: false, fault: null });
  try {
    const answer = await signedIn(
      send("POST", address, {
        headers: { "content-type": "application/json" },
        body: JSON.stringify({ query: sql, name: name.trim() }),
        signal: control.signal,
      }),
    );
    if (!answer.ok) throw refusal(await answer.text(), sql);
    if (next.get().sql === sql) change({ name: "", sql: "", written: written + 1 });
    readCatalogue();
  } catch (error) {
    if (control.signal.aborted) change({ stopped: true });
    else change({ fault: error as Refusal });
  }
  change({ running: null, ended: next.get().ended + 1 });
}

export default function Migrations(_: SectionProps) {
  const { name, sql, written, running, ended, stopped, fault } = next.use();
  const { value, failure } = useLoaded(() => ask<Migration[]>("GET", address), [ended]);
  const view = useRef<EditorView | null>(null);
  useEffect(() => {
    if (fault?.position !== undefined) markFault(view.current!, fault.position, fault.message);
  }, [fault]);
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    takeText(view.current!);
    apply();
  };

  return (
    <div className="page">
      <Title>Migrations</Title>
      <p className="hint">
        A migration changes the structure of the database and is recorded, so that you can make the same
        change elsewhere. If any part fails, nothing is changed.
      </p>
      <form className="form" onSubmit={submit}>
        <Field
          label="Name (optional)"
          placeholder="add directors"
          value={name}
          onChange={(name) => change({ name })}
        />
        <Editor
          key={written}
          view={view}
          label="SQL of the new migration"
          text={sql}
          onChange={(sql) => change({ sql })}
          keys={{ "Mod-Enter": submit }}
        />
        {fault && <Fault failure={fault} />}
        {running ? (
          <>
            <button type="button" onClick={() => running.abort()}>
              <Icon name="stop" /> Stop
            </button>
            <Progress text="Running." />
          </>
        ) : (
          <Button className="primary" busy={!sql.trim()}>
            Apply migration
          </Button>
        )}
        {stopped && (
          <p className="hint" role="status">
            Stopped. Nothing was changed, unless it appears below.
          </p>
        )}
      </form>
      <Failure text={failure} />
      {value && <h2>Applied</h2>}
      {value?.length === 0 && <p className="hint">None yet.</p>}
      <ol className="entries">
        {[...(value ?? [])]
          .sort((a, b) => b.version.localeCompare(a.version))
          .map((migration) => (
            <Applied key={migration.version} migration={migration} />
          ))}
      </ol>
    </div>
  );
}
