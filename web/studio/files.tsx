// The files that the project's storage keeps, in buckets and folders.
import { useState, type DragEvent } from "react";
import { Button, Failure, Icon, Title, download, sizeText } from "../shared/parts/parts";
import { linkTo } from "../shared/backend/route";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { inPlainWords } from "../shared/parts/plain_words";
import { Exposure } from "./access";
import { BucketDialog, allBuckets, buckets, useLargestFile, type Bucket } from "./bucket_dialog";
import { FileDialog, ShareDialog, addressOfFile, type Entry } from "./file_dialog";
import { Missing, Split, Time } from "./parts";
import { link, project, replace as replacePlace, type SectionProps } from "./place";
import { filesOf } from "./policies";
import { ask } from "./tasks";
import { droppedFiles, forget, replace, upload, useUploads, type Upload } from "./uploads";

// ------------------------------------------------------------------------------------------ Uploads

// Why a file wasn't taken. `most` is what its bucket or the project allows, where that is known.
function reasonOf({ exists, failure, file }: Upload, most: number) {
  if (exists) return "There is already a file with this name.";
  if (file.size > most) return `It’s ${sizeText(file.size)}, but the limit is ${sizeText(most)}.`;
  return failure && (inPlainWords(failure) ?? failure.message);
}

function UploadLine({ upload, most }: { upload: Upload; most: number }) {
  const { name, file, sent, state, exists } = upload;
  return (
    <li>
      <span>{name}</span>
      {state === "failed" ? (
        <span className="trouble">{reasonOf(upload, most)}</span>
      ) : (
        <progress
          aria-label={name}
          max={file.size || 1}
          value={state === "sending" && !sent ? undefined : sent}
        />
      )}
      {exists && <button onClick={() => replace(upload)}>Replace it</button>}
      <button
        className="quiet"
        aria-label={`${state === "failed" ? "Dismiss" : "Cancel"} ${name}`}
        onClick={() => forget(upload)}
      >
        <Icon name="close" />
      </button>
    </li>
  );
}

// -------------------------------------------------------------------------------------------- Files

// A file may have the name of a folder.
const markOf = ({ id, name }: Entry) => (id ? name : name + "/");

const usual = 200; // entries that are read at once

async function namesBelow(bucket: string, folder: string) {
  const names: string[] = [];
  let cursor: string | null = "";
  do {
    const page: { hasNext: boolean; nextCursor: string | null; objects: { name: string }[] } = await ask(
      "POST",
      `${buckets}/${encodeURIComponent(bucket)}/objects/list-v2`,
      { prefix: folder, limit: 1000, ...(cursor && { cursor }) },
    );
    names.push(...page.objects.map(({ name }) => name));
    cursor = page.hasNext ? page.nextCursor : null;
  } while (cursor);
  return names;
}

function Folder({ bucket, path }: { bucket: Bucket; path: string[] }) {
  const [count, setCount] = useState(usual);
  const [shown, show] = useState<Entry | null>(null);
  const [chosen, choose] = useState<string[]>([]);
  const [over, setOver] = useState(false);
  const [deleting, setDeleting] = useState(false);
  const [sharing, setSharing] = useState(false);
  const { act, busy, failure, forget: dismiss } = useAction();
  const largest = useLargestFile();
  const all = useUploads().filter((upload) => upload.bucket === bucket.id);
  const uploads = all.filter(({ state }) => state !== "done");
  const objects = `${buckets}/${encodeURIComponent(bucket.id)}/objects`;
  const folder = path.join("/");
  const whole = (name: string) => (folder ? `${folder}/${name}` : name);
  const {
    value,
    failure: unread,
    reload,
  } = useLoaded(
    () => ask<Entry[]>("POST", objects + "/list", { path: folder, options: { limit: count + 1 } }),
    [folder, count, all.length - uploads.length], // each that has arrived
  );
  const entries = value?.slice(0, count);

  const add = (files: { name: string; file: File }[]) =>
    upload(
      bucket.id,
      files.map(({ name, file }) => ({ name: whole(name), file })),
    );
  const drop = (event: DragEvent) => {
    event.preventDefault();
    setOver(false);
    act(async () => void add(await droppedFiles(event.dataTransfer)));
  };
  const pathsBehind = async (mark: string) =>
    mark.endsWith("/") ? namesBelow(bucket.id, whole(mark)) : [whole(mark)];
  const chosenPaths = async () => (await Promise.all(chosen.map(pathsBehind))).flat();
  const downloadAll = async () => {
    for (const path of await chosenPaths()) {
      download(addressOfFile(bucket, path), path.split("/").at(-1));
      await new Promise((resolve) => setTimeout(resolve, 300)); // browsers drop some that come at once
    }
  };
  const remove = async () => {
    for (const mark of chosen) {
      const names = await pathsBehind(mark);
      while (names.length) await ask("DELETE", objects, { paths: names.splice(0, 1000) });
    }
    choose([]);
    setDeleting(false);
    reload();
  };

  return (
    <div
      className={over ? "drop over" : "drop"}
      onDragOver={(event) => {
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={(event) => event.currentTarget.contains(event.relatedTarget as Node) || setOver(false)}
      onDrop={drop}
    >
      <div className="tools">
        <label className="button primary">
          <Icon name="up" /> Upload files
          <input
            className="unseen"
            type="file"
            multiple
            onChange={({ target }) => {
              add([...target.files!].map((file) => ({ name: file.name, file })));
              target.value = "";
            }}
          />
        </label>
        {chosen.length > 0 &&
          (deleting ? (
            <>
              <button autoFocus onClick={() => setDeleting(false)}>
                Cancel
              </button>
              <Button className="danger" busy={busy} onClick={() => act(remove)}>
                Delete {chosen.length === 1 ? `“${chosen[0]!.replace(/\/$/, "")}”` : `these ${chosen.length}`}
              </Button>
            </>
          ) : (
            <>
              <button onClick={() => setSharing(true)}>Share…</button>
              <Button busy={busy} onClick={() => act(downloadAll)}>
                <Icon name="down" /> Download
              </Button>
              <button className="danger" onClick={() => setDeleting(true)}>
                Delete…
              </button>
            </>
          ))}
        {!chosen.length && <span className="hint">or drop them here</span>}
      </div>
      <Failure text={failure} onClose={dismiss} />
      <Failure text={unread} />
      <ul className="entries uploads">
        {uploads.map((upload) => (
          <UploadLine
            key={upload.id}
            upload={upload}
            most={Math.min(bucket.file_size_limit ?? Infinity, largest)}
          />
        ))}
      </ul>
      {uploads.some(({ state, file }) => state === "failed" && file.size > largest) && (
        <a target="_blank" href={`/${linkTo(project, "settings")}/storage.largest`}>
          Change the project’s limit
        </a>
      )}
      {entries?.length === 0 && <p className="hint">Nothing here yet.</p>}
      {entries && entries.length > 1 && (
        <label className="hint">
          <input
            type="checkbox"
            checked={entries.every((entry) => chosen.includes(markOf(entry)))}
            onChange={({ target }) => choose(target.checked ? entries.map(markOf) : [])}
          />{" "}
          Select all
        </label>
      )}
      <ul className="entries">
        {entries?.map((entry) => (
          <li key={markOf(entry)}>
            <input
              type="checkbox"
              aria-label={`Select ${entry.name}`}
              checked={chosen.includes(markOf(entry))}
              onChange={({ target }) =>
                choose(
                  target.checked
                    ? [...chosen, markOf(entry)]
                    : chosen.filter((mark) => mark !== markOf(entry)),
                )
              }
            />
            {entry.id ? (
              <button className="entry" onClick={() => show(entry)}>
                <Icon name="file" />
                {entry.name}
              </button>
            ) : (
              <a className="entry" href={link("files", bucket.id, ...path, entry.name)}>
                <Icon name="folder" />
                {entry.name}
              </a>
            )}
            <span className="hint">{entry.metadata && sizeText(entry.metadata.size)}</span>
            <span className="hint">{entry.updated_at && <Time at={new Date(entry.updated_at)} />}</span>
          </li>
        ))}
      </ul>
      {value && value.length > count && <button onClick={() => setCount(count + usual)}>Show more</button>}
      {sharing && (
        <ShareDialog
          bucket={bucket}
          paths={chosenPaths}
          count={chosen.some((mark) => mark.endsWith("/")) ? 2 : chosen.length}
          onClose={() => setSharing(false)}
        />
      )}
      {shown && (
        <FileDialog
          bucket={bucket}
          path={whole(shown.name)}
          entry={entries?.find((entry) => markOf(entry) === markOf(shown)) ?? shown} // it may be replaced meanwhile
          onClose={(changed) => {
            show(null);
            if (changed) reload();
          }}
        />
      )}
    </div>
  );
}

// --------------------------------------------------------------------------------------------- Page

export default function Files({ path: [id, ...path] }: SectionProps) {
  const { value, failure, reload } = useLoaded(allBuckets, []);
  const [dialog, show] = useState<"new" | "change" | null>(null);
  const bucket = value?.find((bucket) => bucket.id === id);
  const close = (name?: string) => {
    show(null);
    if (name === undefined) return;
    reload();
    if (name !== id) replacePlace(name ? link("files", name) : link("files"));
  };
  const list = (
    <>
      <button onClick={() => show("new")}>
        <Icon name="plus" /> New bucket
      </button>
      <ul>
        {value?.map((bucket) => (
          <li key={bucket.id}>
            <a href={link("files", bucket.id)} aria-current={bucket.id === id ? "page" : undefined}>
              {bucket.id}
              {bucket.public && <span className="hint">public</span>}
            </a>
          </li>
        ))}
      </ul>
    </>
  );
  return (
    <>
      <Split title="Buckets" home={link("files")} chosen={Boolean(id)} list={list}>
        <Failure text={failure} />
        {bucket ? (
          <>
            <header className="top">
              <Title>{path.at(-1) ?? bucket.id}</Title>
              <button onClick={() => show("change")}>Bucket settings…</button>
            </header>
            {path.length > 0 && (
              <nav className="way" aria-label="Folders above">
                {[bucket.id, ...path.slice(0, -1)].map((name, depth) => (
                  <a key={depth} href={link("files", bucket.id, ...path.slice(0, depth))}>
                    {name}
                  </a>
                ))}
              </nav>
            )}
            <Exposure place={filesOf(bucket.id, bucket.public)} />
            <Folder key={[id, ...path].join("/")} bucket={bucket} path={path} />
          </>
        ) : (
          (value || !id) &&
          (id ? (
            <Missing what="Bucket" name={id} />
          ) : (
            <div className="nothing">
              <Title>Files</Title>
              {value && value.length > 0 && <p>Choose a bucket to see its files.</p>}
              {value?.length === 0 && (
                <>
                  <p>Files are kept in buckets, which are either public or private.</p>
                  <button className="primary" onClick={() => show("new")}>
                    <Icon name="plus" /> Create a bucket
                  </button>
                </>
              )}
            </div>
          ))
        )}
      </Split>
      {/* Not within: a small screen hides one part or the other. */}
      {dialog && <BucketDialog bucket={dialog === "change" ? bucket! : null} onClose={close} />}
    </>
  );
}
