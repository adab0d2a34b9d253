// One function: its files, how it is deployed, called and tried, and what it prints.
import { javascript } from "@codemirror/lang-javascript";
import type { EditorView } from "@codemirror/view";
import { useEffect, useRef, useState, type FormEvent } from "react";
import { Button, Choice, Copy, Dialog, Failure, Field, Icon, Switch, Title } from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { useView } from "../shared/backend/store";
import { Editor } from "./editor";
import {
  cancel,
  change,
  deploy,
  drafts,
  fresh,
  functions,
  keep,
  openDraft,
  type Draft,
  type EdgeFunction,
} from "./function_api";
import { askService } from "./gateway";
import { DeleteDialog } from "./parts";
import { link, project, replace } from "./place";
import { ask } from "./tasks";

const language = javascript({ typescript: true });

const phases: Record<string, string> = {
  preparing_dependencies: "Fetching what the function imports…",
  activating: "Starting the new version…",
  committing: "Starting the new version…",
  rolling_back: "It didn’t work. Restoring the previous version…",
};

// --------------------------------------------------------------------------------------- Its files

interface FilesProps {
  draft: Draft;
  onChange: (change: Partial<Draft>) => void;
  onSave: () => void;
}

function Files({ draft, onChange, onSave }: FilesProps) {
  const view = useRef<EditorView | null>(null);
  const [chosen, choose] = useState(draft.entrypoint);
  const [adding, setAdding] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const [name, setName] = useState("");
  const file = draft.files.find((file) => file.name === chosen) ?? draft.files[0]!;
  const add = (event: FormEvent) => {
    event.preventDefault();
    if (!draft.files.some((file) => file.name === name))
      onChange({ files: [...draft.files, { name, content: "" }] });
    choose(name);
    setAdding(false);
    setName("");
  };
  return (
    <>
      <div className="tools" role="group" aria-label="Files">
        {draft.files.map(({ name }) => (
          <button key={name} className="quiet" aria-pressed={name === file.name} onClick={() => choose(name)}>
            {name}
          </button>
        ))}
        <button className="quiet" onClick={() => setAdding(true)}>
          <Icon name="plus" /> Add file…
        </button>
        {file.name !== draft.entrypoint && (
          <button className="quiet" onClick={() => setDeleting(true)}>
            Delete {file.name}
          </button>
        )}
      </div>
      <Editor
        key={`${draft.opened} ${file.name}`}
        view={view}
        label={file.name}
        text={file.content}
        language={language}
        onChange={(content) =>
          onChange({
            files: draft.files.map((other) => (other.name === file.name ? { ...other, content } : other)),
          })
        }
        keys={{ "Mod-s": onSave }}
      />
      {deleting && (
        <DeleteDialog
          title={`Delete “${file.name}”?`}
          onDelete={async () => {
            onChange({ files: draft.files.filter((other) => other !== file) });
            setDeleting(false);
          }}
          onClose={() => setDeleting(false)}
        />
      )}
      {adding && (
        <Dialog title="Add a file" onClose={() => setAdding(false)}>
          <form onSubmit={add}>
            <Field
              label="Name"
              hint="With its folder, such as lib/mail.ts. Other files import it as “./lib/mail.ts”."
              value={name}
              onChange={setName}
              required
            />
            <footer>
              <button className="primary">Add</button>
              <button type="button" onClick={() => setAdding(false)}>
                Cancel
              </button>
            </footer>
          </form>
        </Dialog>
      )}
    </>
  );
}

// ------------------------------------------------------------------------------------ Trying it

interface Answer {
  status: number;
  leadsTo: string | null; // another address, which is shown and not followed
  text: string;
  time: number;
}

function Trial({ name, onAnswer }: { name: string; onAnswer: () => void }) {
  const [method, setMethod] = useState("POST");
  const [path, setPath] = useState("");
  const [body, setBody] = useState('{"name":"Ada"}');
  const [answer, setAnswer] = useState<Answer | null>(null);
  const { act, busy, failure } = useAction();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    act(async () => {
      const began = performance.now();
      const place = `/functions/v1/${name}/${path.replace(/^\//, "")}`;
      const more = method === "GET" ? {} : { body, headers: { "content-type": "application/json" } };
      const response = await askService(method, place, more);
      setAnswer({
        status: response.status,
        leadsTo: response.headers.get("x-kivo-leads-to"),
        text: await response.text(),
        time: performance.now() - began,
      });
      onAnswer();
    });
  };
  return (
    <details>
      <summary>Try it</summary>
      <form className="form" onSubmit={submit}>
        <Choice
          label="Method"
          value={method}
          options={["GET", "POST", "PUT", "PATCH", "DELETE"].map((name) => [name, name])}
          onChange={setMethod}
        />
        <Field label="Path and query (optional)" value={path} onChange={setPath} />
        {method !== "GET" && <Field label="Body" lines value={body} onChange={setBody} />}
        <p className="hint">
          This calls the function with the project’s service key, which can do everything.
        </p>
        <Button busy={busy}>Send</Button>
      </form>
      <Failure text={failure} />
      {answer && (
        <>
          <p className="hint" role="status">
            {answer.status} in {Math.ceil(answer.time)} ms
            {answer.leadsTo && `. It leads to ${answer.leadsTo}`}
            {answer.status >= 500 && ". The log below may say why."}
          </p>
          <pre className="whole" tabIndex={0}>
            {answer.text}
          </pre>
        </>
      )}
    </details>
  );
}

// ---------------------------------------------------------------------------------------- Its log

interface Line {
  timestamp: number; // microseconds
  event_message: string;
}

const moments = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "medium" });

function Log({ name, turn }: { name: string; turn: unknown }) {
  const { value, failure, reload } = useLoaded(
    () => ask<{ records: Line[] }>("GET", `${functions}/logs?slug=${name}`),
    [name, turn],
  );
  const textOf = (message: string) =>
    message
      .replace(`compute[${name}]: `, "")
      .replace(/^the app accepts connections: cold boot (\S+)s$/, "Started in $1 s");
  // An error of several lines is one text, as they come in the same second. The newest lines are read first.
  const texts: [moment: string, text: string][] = [];
  for (const { timestamp, event_message } of [...(value?.records ?? [])].reverse()) {
    const moment = moments.format(timestamp / 1000);
    const last = texts.at(-1);
    if (last?.[0] === moment) last[1] += "\n" + textOf(event_message);
    else texts.push([moment, textOf(event_message)]);
  }
  return (
    <details open>
      <summary>Log</summary>
      <div className="tools">
        <button onClick={reload}>Refresh</button>
      </div>
      <Failure text={failure} />
      {value && !value.records.length && <p className="hint">What the function prints appears here.</p>}
      <div className="log" role="log" tabIndex={0} aria-label="Log">
        <ul>
          {texts.map(([moment, text]) => (
            <li key={moment}>
              <span className="hint">{moment}</span> <code>{text}</code>
            </li>
          ))}
        </ul>
      </div>
    </details>
  );
}

// ----------------------------------------------------------------------------------- All of it

interface PageProps {
  id: string; // its name, or `fresh`
  known?: EdgeFunction;
  onChange: () => void;
}

export function FunctionPage({ id, known, onChange }: PageProps) {
  const draft = drafts.use()[id];
  const [trouble, setTrouble] = useState("");
  const [phase, setPhase] = useState<[phase: string, operation: string] | null>(null);
  const [deleting, setDeleting] = useState(false);
  const [discarding, setDiscarding] = useState(false);
  const [turn, setTurn] = useState(0);
  const { act, busy, failure, forget } = useAction();
  const apiUrl = useView().projects?.find((one) => one.id === project)?.apiUrl;
  useEffect(() => void openDraft(id).catch((error: Error) => setTrouble(error.message)), [id]);
  if (!draft)
    return (
      trouble && (
        <>
          <Title>{id}</Title>
          <Failure text={trouble} />
        </>
      )
    );

  const edit = (change: Partial<Draft>) => keep(id, { ...drafts.get()[id]!, ...change, changed: true });
  const start = () =>
    act(async () => {
      if (!draft.name) throw new Error("Enter a name for the function first.");
      try {
        await deploy(id, (...now) => setPhase(now));
        onChange();
        if (id === fresh) replace(link("functions", draft.name));
      } finally {
        setPhase(null);
        setTurn((turn) => turn + 1);
      }
    });
  const remove = async () => {
    await change("DELETE", `${functions}/${draft.name}`, { expectedSourceHash: draft.hash });
    keep(draft.name, undefined);
    onChange();
    replace(link("functions"));
  };
  const address = `${apiUrl}/functions/v1/${draft.name}`;
  const restarts = "Deploying restarts the project, which ends open connections.";
  const state = draft.changed ? `Your changes aren’t deployed yet. ${restarts}` : "Deployed.";
  return (
    <>
      <Title>{id === fresh ? "New function" : draft.name}</Title>
      <Failure text={known?.error} />
      {id === fresh ? (
        <Field
          label="Name"
          hint="Lowercase letters, digits and hyphens. It’s part of the function’s URL."
          value={draft.name}
          onChange={(name) => edit({ name })}
          pattern="[a-z]([a-z0-9\-]*[a-z0-9])?"
          maxLength={63}
          autoFocus
        />
      ) : (
        <div className="tools">
          <code className="value">{address}</code>
          <Copy what="URL" text={() => address} />
        </div>
      )}
      <Files draft={draft} onChange={edit} onSave={start} />
      <Switch
        label="Callers need a key or a signed-in user’s token"
        hint="They send it as “Authorization: Bearer KEY”. Turn this off only if the function checks its callers itself, as for webhooks."
        checked={draft.verifyJwt}
        onChange={(verifyJwt) => edit({ verifyJwt })}
      />
      <div className="tools">
        <Button className="primary" busy={busy} title="Ctrl+S" onClick={start}>
          Deploy
        </Button>
        {phase && <button onClick={() => cancel(phase[1])}>Cancel</button>}
        {draft.changed && !busy && id !== fresh && (
          <button onClick={() => setDiscarding(true)}>Discard changes…</button>
        )}
        {id !== fresh && (
          <button disabled={busy} onClick={() => setDeleting(true)}>
            Delete…
          </button>
        )}
        <span className="hint" role="status">
          {phase ? (phases[phase[0]] ?? "") : busy || known?.error ? "" : id === fresh ? restarts : state}
        </span>
      </div>
      <Failure text={failure} onClose={forget} />
      {id !== fresh && <Trial name={id} onAnswer={() => setTurn((turn) => turn + 1)} />}
      {(id !== fresh || failure) && draft.name && <Log name={draft.name} turn={turn} />}
      {discarding && (
        <DeleteDialog
          title="Discard what you typed?"
          deed="Discard"
          onDelete={() => openDraft(id, true).then(() => setDiscarding(false))}
          onClose={() => setDiscarding(false)}
        />
      )}
      {deleting && (
        <DeleteDialog title={`Delete “${draft.name}”?`} onDelete={remove} onClose={() => setDeleting(false)}>
          <p>Programs that call it will get an error. The project restarts, which takes a moment.</p>
        </DeleteDialog>
      )}
    </>
  );
}
