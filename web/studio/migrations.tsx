// Changes to the database that are kept in their order, so that they can be made elsewhere, too.
import type { EditorView } from "@codemirror/view";
import { useRef, useState, type FormEvent } from "react";
import { Button, Field, Title } from "../src/parts";
import { readCatalogue } from "./catalogue";
import { literal, look, refusal, type Refusal } from "./database";
import { send } from "../src/request";
import { Editor, markFault, takeText } from "./editor";
import { Failure, Fault, Time } from "./parts";
import { project, type SectionProps } from "./place";
import { draftOf, keepDraft } from "./queries";
import { ask, signedIn, useLoaded } from "./tasks";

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
  const { value, failure } = useLoaded(async () => {
    if (!open) return null;
    const found = await look(
      "select array_to_string(statements, e'\\n') as text from voveraze_migrations.schema_migrations " +
        `where version = ${literal(migration.version)}`,
    );
    return (found.rows[0]?.text as string) ?? "";
  }, [open]);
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

// A text that stays while somebody looks something up elsewhere.
function useDraft(id: string) {
  const [text, setText] = useState(() => draftOf(id) ?? "");
  const change = (text: string) => {
    setText(text);
    keepDraft(id, text || null);
  };
  return [text, change] as const;
}

export default function Migrations(_: SectionProps) {
  const { value, failure, reload } = useLoaded(() => ask<Migration[]>("GET", address), []);
  const view = useRef<EditorView | null>(null);
  const [name, setName] = useDraft("migration name");
  const [sql, setSql] = useDraft("migration");
  const [busy, setBusy] = useState(false);
  const [fault, setFault] = useState<Refusal | null>(null);

  const apply = async () => {
    if (busy || !sql.trim()) return;
    setBusy(true);
    setFault(null);
    takeText(view.current!);
    try {
      const answer = await signedIn(
        send("POST", address, {
          headers: { "content-type": "application/json" },
          body: JSON.stringify({ query: sql, name: name.trim() }),
        }),
      );
      if (!answer.ok) throw refusal(await answer.text(), sql);
      view.current?.dispatch({ changes: { from: 0, to: view.current.state.doc.length } });
      setName("");
      setSql("");
      reload();
      readCatalogue();
    } catch (error) {
      const { position, message } = error as Refusal;
      setFault(error as Refusal);
      if (position !== undefined && view.current) markFault(view.current, position, message);
    }
    setBusy(false);
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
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
        <Field label="Name" placeholder="add directors" value={name} onChange={setName} />
        <Editor
          view={view}
          label="SQL of the new migration"
          text={sql}
          onChange={setSql}
          keys={{ "Mod-Enter": apply }}
        />
        {fault && <Fault failure={fault} />}
        <Button className="primary" busy={busy || !sql.trim()}>
          Apply migration
        </Button>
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
