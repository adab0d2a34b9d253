// SQL of one's own: written, run, saved and found again.
import type { EditorView } from "@codemirror/view";
import { useEffect, useRef, useState, type FormEvent } from "react";
import { Button, Copy, Dialog, Field, Icon, Title } from "../src/parts";
import { csvOf, type Refusal, type Result } from "./database";
import { Editor, markFault, takeText } from "./editor";
import { Progress } from "../src/state";
import { Grid, ValueDialog } from "./grid";
import { Failure, Fault, Split, saveFile } from "./parts";
import { link, replace, type SectionProps } from "./place";
import {
  deleteFolder,
  discard,
  execute,
  isChanged,
  open,
  readLibrary,
  remove,
  renameFolder,
  save,
  threatOf,
  type,
  useLibrary,
  useQueries,
  type Folder,
  type Library,
  type Query,
} from "./queries";
import { useAction } from "./tasks";

// ------------------------------------------------------------------------------------- Saved queries

function FolderDialog({ folder, count, onClose }: { folder: Folder; count: number; onClose: () => void }) {
  const [name, setName] = useState(folder.name);
  const { act, busy, failure } = useAction();
  const end = (action: () => Promise<unknown>) => act(() => action().then(onClose));
  const submit = (event: FormEvent) => {
    event.preventDefault();
    end(() => renameFolder(folder.id, name.trim()));
  };
  return (
    <Dialog title="Folder" onClose={onClose}>
      <form onSubmit={submit}>
        <Field label="Name" value={name} onChange={setName} required />
        <Failure text={failure} />
        <footer>
          <Button className="primary" busy={busy}>
            Save
          </Button>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
          <button type="button" className="danger last" onClick={() => end(() => deleteFolder(folder.id))}>
            {count ? `Delete with ${count === 1 ? "its query" : `all ${count} queries`}` : "Delete"}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}

function SavedQueries({ chosen }: { chosen: string }) {
  const { saved, failure } = useLibrary();
  const [wanted, setWanted] = useState("");
  const [folder, setFolder] = useState<Folder | null>(null);
  useEffect(() => void readLibrary(), []);
  const { folders = [], snippets = [] } = saved ?? ({} as Partial<Library>);
  const shown = snippets.filter(({ name }) => name.toLowerCase().includes(wanted.toLowerCase()));
  const inFolder = (id: string | null) => shown.filter(({ folder_id }) => folder_id === id);
  const list = (snippets: Library["snippets"]) => (
    <ul>
      {snippets.map(({ id, name }) => (
        <li key={id}>
          <a href={link("sql", id)} aria-current={id === chosen ? "page" : undefined}>
            {name}
          </a>
        </li>
      ))}
    </ul>
  );
  return (
    <>
      <a className="button" href={link("sql", "new")}>
        <Icon name="plus" /> New query
      </a>
      {snippets.length > 0 && (
        <input
          type="search"
          aria-label="Search saved queries"
          placeholder="Search"
          value={wanted}
          onChange={(event) => setWanted(event.target.value)}
        />
      )}
      <Failure text={failure} />
      {saved && !snippets.length && <p className="hint">Queries that you save appear here.</p>}
      {list(inFolder(null))}
      {folders
        .filter(({ id }) => !wanted || inFolder(id).length)
        .map((folder) => (
          <details
            key={folder.id + Boolean(wanted)}
            open={Boolean(wanted) || inFolder(folder.id).some(({ id }) => id === chosen)}
          >
            <summary>
              <Icon name="folder" /> {folder.name}
            </summary>
            {list(inFolder(folder.id))}
            <button className="quiet" onClick={() => setFolder(folder)}>
              Change folder…
            </button>
          </details>
        ))}
      {folder && (
        <FolderDialog
          folder={folder}
          count={snippets.filter(({ folder_id }) => folder_id === folder.id).length}
          onClose={() => setFolder(null)}
        />
      )}
    </>
  );
}

function SaveDialog({ id, query, onClose }: { id: string; query: Query; onClose: () => void }) {
  const folders = useLibrary().saved?.folders ?? [];
  const [name, setName] = useState(query.saved?.name ?? "");
  const [folder, setFolder] = useState(folders.find(({ id }) => id === query.saved?.folder_id)?.name ?? "");
  const { act, busy, failure } = useAction();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    act(() => save(id, name.trim(), folder.trim()).then(onClose));
  };
  return (
    <Dialog title="Save query" onClose={onClose}>
      <form onSubmit={submit}>
        <Field label="Name" value={name} onChange={setName} required pattern=".*\S.*" />
        <Field
          label="Folder (optional)"
          hint={folders.length ? "A new name creates a folder." : undefined}
          value={folder}
          onChange={setFolder}
          list="folders"
        />
        <datalist id="folders">
          {folders.map(({ id, name }) => (
            <option key={id}>{name}</option>
          ))}
        </datalist>
        <Failure text={failure} />
        <footer>
          <Button className="primary" busy={busy}>
            Save
          </Button>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
        </footer>
      </form>
    </Dialog>
  );
}

function DeleteDialog({ id, name, onClose }: { id: string; name: string; onClose: () => void }) {
  const { act, busy, failure } = useAction();
  const end = async () => {
    await remove(id);
    replace(link("sql", "new"));
  };
  return (
    <Dialog title={`Delete “${name}”?`} onClose={onClose}>
      <Failure text={failure} />
      <footer>
        <Button className="danger" busy={busy} onClick={() => act(end)}>
          Delete
        </Button>
        <button onClick={onClose}>Cancel</button>
      </footer>
    </Dialog>
  );
}

// ------------------------------------------------------------------------------------------ Results

const seconds = (time: number) =>
  time < 1000
    ? `${Math.ceil(time)} ms`
    : `${(time / 1000).toLocaleString(undefined, { maximumFractionDigits: 1 })} s`;

function Rows({ result, name }: { result: Result & { time: number }; name: string }) {
  const { columns, rows, time } = result;
  const [shown, show] = useState<{ row: number; column: number } | null>(null);
  if (!rows.length)
    return (
      <p className="hint" role="status">
        Done in {seconds(time)}. There are no rows to show.
      </p>
    );
  const drawn = columns.map((column) => ({
    member: column,
    title: column,
    isNumber: typeof rows[0]![column] === "number",
  }));
  return (
    <>
      <div className="tools">
        <p className="hint" role="status">
          {rows.length === 1 ? "1 row" : `${rows.length.toLocaleString()} rows`} in {seconds(time)}
        </p>
        <Copy what="all rows as CSV" text={() => csvOf(result)} title="Copy as CSV" />
        <button onClick={() => saveFile(name + ".csv", "text/csv", csvOf(result))}>
          <Icon name="down" /> Save as CSV
        </button>
      </div>
      <Grid label="Result" columns={drawn} rows={rows} onOpen={(row, column) => show({ row, column })} />
      {shown && (
        <ValueDialog
          column={columns[shown.column] ?? `Row ${shown.row + 1}`}
          value={shown.column < 0 ? rows[shown.row] : rows[shown.row]![columns[shown.column]!]}
          onClose={() => show(null)}
        />
      )}
    </>
  );
}

// -------------------------------------------------------------------------------------- One query

function QueryPage({ id, query }: { id: string; query: Query }) {
  const view = useRef<EditorView | null>(null);
  const asking = useRef(false); // what the text would do, before it runs
  const [selects, setSelects] = useState(false);
  const [threat, setThreat] = useState<Awaited<ReturnType<typeof threatOf>>>(null);
  const [dialog, setDialog] = useState<"save" | "delete" | null>(null);
  const folder = useLibrary().saved?.folders.find(({ id }) => id === query.saved?.folder_id)?.name ?? "";
  const { act, failure, forget } = useAction();
  const { saved, running, result } = query;
  const name = saved?.name ?? "New query";

  const start = async (anyway = false) => {
    const { sql, start } = takeText(view.current!);
    if (running || !sql.trim()) return;
    if (asking.current) return;
    asking.current = true;
    const threat = anyway ? null : await threatOf(sql);
    asking.current = false;
    setThreat(threat);
    if (threat) return;
    execute(query.key, sql).catch(({ message, position }: Refusal) => {
      if (position !== undefined && view.current) markFault(view.current, start + position, message);
    });
  };
  const keep = () => (saved ? act(() => save(id, saved.name, folder)) : setDialog("save"));

  return (
    <>
      <Title>{name}</Title>
      <Editor
        view={view}
        label="SQL"
        text={query.text}
        onChange={(text) => type(id, text)}
        onSelect={setSelects}
        keys={{ "Mod-Enter": () => void start(), "Mod-s": keep }}
        focus
      />
      <div className="tools">
        {running ? (
          <button onClick={() => running.abort()}>
            <Icon name="stop" /> Stop
          </button>
        ) : (
          <button
            className="primary"
            title="Ctrl+Enter"
            onClick={() => start()}
            disabled={!query.text.trim()}
          >
            <Icon name="start" /> {selects ? "Run selection" : "Run"}
          </button>
        )}
        <button title="Ctrl+S" onClick={keep} disabled={saved ? !isChanged(query) : !query.text.trim()}>
          {saved ? "Save" : "Save…"}
        </button>
        {saved && isChanged(query) && <button onClick={() => discard(id)}>Discard changes</button>}
        {saved && (
          <>
            <button onClick={() => setDialog("save")}>Rename or move…</button>
            <button onClick={() => setDialog("delete")}>Delete…</button>
          </>
        )}
      </div>
      <Failure text={failure} onClose={forget} />
      {running && <Progress text="Running." />}
      {query.stopped && (
        <p className="hint" role="status">
          Stopped.
        </p>
      )}
      {query.failure && <Fault failure={query.failure} />}
      {result && <Rows key={result.time} result={result} name={name} />}
      {threat && (
        <Dialog
          title={threat.deletes ? "Delete all rows?" : "Change all rows?"}
          onClose={() => setThreat(null)}
        >
          <p>
            This statement has no “where”, so it {threat.deletes ? "deletes" : "changes"} every row of{" "}
            {threat.table}.
          </p>
          <footer>
            <button className="danger" onClick={() => start(true)}>
              Run it
            </button>
            <button onClick={() => setThreat(null)}>Cancel</button>
          </footer>
        </Dialog>
      )}
      {dialog === "save" && <SaveDialog id={id} query={query} onClose={() => setDialog(null)} />}
      {dialog === "delete" && <DeleteDialog id={id} name={name} onClose={() => setDialog(null)} />}
    </>
  );
}

export default function Sql({ path: [chosen] }: SectionProps) {
  const id = chosen || "new";
  const query = useQueries()[id];
  const [failure, setFailure] = useState("");
  useEffect(() => {
    setFailure("");
    open(id).catch((error: Error) => setFailure(error.message));
  }, [id]);
  return (
    <Split title="Queries" home={link("sql")} chosen={Boolean(chosen)} list={<SavedQueries chosen={id} />}>
      <Failure text={failure} />
      {query && <QueryPage key={query.key} id={id} query={query} />}
    </Split>
  );
}
