// The list of saved queries, and what saves, moves and deletes them.
import { useEffect, useState, type FormEvent } from "react";
import { Button, Dialog, Failure, Field, Icon } from "../shared/parts/parts";
import { useAction } from "../shared/parts/tasks";
import { DialogEnd } from "./parts";
import { link } from "./place";
import {
  begin,
  deleteFolder,
  readLibrary,
  renameFolder,
  save,
  unsaved,
  useLibrary,
  useQueries,
  type Folder,
  type Library,
  type Query,
} from "./queries";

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
        <DialogEnd
          busy={busy}
          what="folder"
          question={count ? `Delete it and its ${count === 1 ? "query" : `${count} queries`}?` : undefined}
          onDelete={() => end(() => deleteFolder(folder.id))}
        >
          <Button className="primary" busy={busy}>
            Save
          </Button>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
        </DialogEnd>
      </form>
    </Dialog>
  );
}

// By which somebody knows a query that has no name yet.
const firstLine = (text: string) => (/^(?!--).*\S.*/m.exec(text)?.[0] ?? text).trim().slice(0, 60);

export function SavedQueries({ chosen }: { chosen: string }) {
  const { saved, failure } = useLibrary();
  const open = unsaved(useQueries());
  const [wanted, setWanted] = useState("");
  const [folder, setFolder] = useState<Folder | null>(null);
  useEffect(() => void readLibrary(), []);
  const { folders = [], snippets = [] } = saved ?? ({} as Partial<Library>);
  const shown = snippets.filter(({ name }) => name.toLowerCase().includes(wanted.toLowerCase()));
  const inFolder = (id: string | null) => shown.filter(({ folder_id }) => folder_id === id);
  const list = (snippets: Pick<Library["snippets"][number], "id" | "name">[]) => (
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
      <button onClick={() => begin()}>
        <Icon name="plus" /> New query
      </button>
      {open.length > 0 && (
        <section className="unsaved">
          <h2>Not saved</h2>
          {list(open.map(([id, { text }]) => ({ id, name: firstLine(text) })))}
        </section>
      )}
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
              Edit folder…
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

export function SaveDialog({ id, query, onClose }: { id: string; query: Query; onClose: () => void }) {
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
