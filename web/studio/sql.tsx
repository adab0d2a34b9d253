// SQL of one's own: written, run, saved and found again.
import type { EditorView } from "@codemirror/view";
import { useRef, useState } from "react";
import { Button, Copy, Dialog, Failure, Icon, Title, saveFile } from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { Progress } from "../shared/parts/state";
import { csvOf, type Refusal, type Result } from "./database";
import { Editor, markFault, sweepingIn, takeText } from "./editor";
import { Grid, ValueDialog, most } from "./grid";
import { DeleteDialog, Fault, Split } from "./parts";
import { link, type SectionProps } from "./place";
import {
  execute,
  isChanged,
  lookAt,
  open,
  remove,
  save,
  threatIn,
  type,
  useLibrary,
  useQueries,
  type Query,
} from "./queries";
import { SaveDialog, SavedQueries } from "./saved_queries";

// ------------------------------------------------------------------------------------------ Results

const seconds = (time: number) =>
  time < 1000
    ? `${Math.ceil(time)} ms`
    : `${(time / 1000).toLocaleString(undefined, { maximumFractionDigits: 1 })} s`;

const many = (count: number) => (count === 1 ? "1 row" : `${count.toLocaleString()} rows`);

const deeds = { INSERT: "inserted", UPDATE: "changed", DELETE: "deleted", MERGE: "merged" };

// "2 rows changed, 1 row deleted"
function summaryOf({ rows, counts }: Result) {
  const done = Object.entries(deeds)
    .filter(([kind]) => kind in counts)
    .map(([kind, deed]) => `${many(counts[kind]!)} ${deed}`);
  if (rows.length && (counts.SELECT || !done.length)) done.push(many(rows.length));
  if (done.length) return done.join(", ");
  return counts.SELECT === 0 ? "No rows found" : counts.SELECT ? `${many(counts.SELECT)} stored` : "Done";
}

function Rows({ result, name }: { result: Result & { time: number }; name: string }) {
  const { columns, rows, time } = result;
  const [shown, show] = useState<{ row: number; column: number } | null>(null);
  if (!rows.length)
    return (
      <p className="hint" role="status">
        {summaryOf(result)} in {seconds(time)}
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
          {summaryOf(result)} in {seconds(time)}
          {rows.length > most && `. The first ${most.toLocaleString()} are shown`}
        </p>
        <Copy what="as CSV" text={() => csvOf(result)} title="Copy as CSV" />
        <button onClick={() => saveFile(name + ".csv", "text/csv", csvOf(result))}>
          <Icon name="down" /> Save as CSV
        </button>
      </div>
      {result.hidden.length > 0 && (
        <p className="hint">
          Several columns are called {result.hidden.map((name) => `“${name}”`).join(" or ")}, and only the
          last is shown. To see all, give them other names, such as: films.id as film_id
        </p>
      )}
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
  const [threat, setThreat] = useState<Awaited<ReturnType<typeof threatIn>>>(null);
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
    const threat = anyway ? null : await threatIn(sweepingIn(sql));
    asking.current = false;
    setThreat(threat);
    if (threat) return;
    execute(query.key, sql).catch(({ message, position }: Refusal) => {
      if (position !== undefined && view.current) markFault(view.current, start + position, message);
    });
  };
  // In the editor, which can undo it.
  const discard = () => {
    const editor = view.current!;
    editor.dispatch({ changes: { from: 0, to: editor.state.doc.length, insert: saved!.content.sql } });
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
        focus={saved ? "start" : "end"}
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
        <Button title="Ctrl+S" onClick={keep} busy={saved ? !isChanged(query) : !query.text.trim()}>
          {saved ? "Save" : "Save…"}
        </Button>
        {saved && isChanged(query) && <button onClick={discard}>Discard changes</button>}
        {saved && <button onClick={() => setDialog("save")}>Rename or move…</button>}
        {(saved || query.text.trim()) && <button onClick={() => setDialog("delete")}>Delete…</button>}
        {!running && <span className="hint">Ctrl+Enter runs</span>}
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
            A statement has no “where”, so it {threat.deletes ? "deletes" : "changes"} every row in{" "}
            {threat.table}.
          </p>
          <footer>
            <button onClick={() => setThreat(null)}>Cancel</button>
            <button className="danger" onClick={() => start(true)}>
              Run anyway
            </button>
          </footer>
        </Dialog>
      )}
      {dialog === "save" && <SaveDialog id={id} query={query} onClose={() => setDialog(null)} />}
      {dialog === "delete" && (
        <DeleteDialog
          title={saved ? `Delete “${name}”?` : "Delete this query?"}
          onDelete={() => remove(id)}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  );
}

export default function Sql({ path: [chosen] }: SectionProps) {
  const id = lookAt(chosen);
  const query = useQueries()[id];
  const { failure, loading } = useLoaded(() => open(id), [id]);
  return (
    <Split title="Queries" home={link("sql")} chosen={Boolean(chosen)} list={<SavedQueries chosen={id} />}>
      {!query && failure && <Title>Query</Title>}
      <Failure text={loading ? "" : failure} />
      {query && <QueryPage key={query.key} id={id} query={query} />}
    </Split>
  );
}
