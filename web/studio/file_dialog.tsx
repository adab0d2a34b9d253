// One file: looked at, linked to, moved and deleted.
import { useState, type FormEvent } from "react";
import { Button, Choice, Copy, Dialog, Failure, Field, Icon, sizeText } from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { useView } from "../shared/backend/store";
import { buckets, type Bucket } from "./bucket_dialog";
import { addressOf, encodePath } from "./gateway";
import { DialogEnd } from "./parts";
import { project } from "./place";
import { ask } from "./tasks";

export interface Entry {
  name: string;
  id: string | null; // null for a folder
  updated_at: string | null;
  metadata: { size: number; mimetype: string } | null;
}

const longest = 100_000; // bytes of a text that are shown

function Preview({ address, type }: { address: string; type: string }) {
  const isText = /^text\/|json|xml|javascript|yaml|sql/.test(type) && !type.startsWith("image/");
  const { value } = useLoaded(
    async (signal) =>
      isText ? (await fetch(address, { headers: { range: `bytes=0-${longest - 1}` }, signal })).text() : null,
    [address],
  );
  if (type.startsWith("image/")) return <img className="preview" src={address} alt="" />;
  if (type.startsWith("video/")) return <video className="preview" src={address} controls />;
  if (type.startsWith("audio/")) return <audio className="preview" src={address} controls />;
  if (typeof value === "string")
    return (
      <pre className="whole" tabIndex={0}>
        {value}
      </pre>
    );
  return isText ? null : <p className="hint">This type of file has no preview.</p>;
}

const objectsOf = ({ id }: Bucket) => `${buckets}/${encodeURIComponent(id)}/objects`;
export const addressOfFile = ({ id }: Bucket, path: string) =>
  addressOf(`/storage/v1/object/${encodePath(`${id}/${path}`)}`);

const spans: [seconds: string, title: string][] = [
  ["3600", "for an hour"],
  ["86400", "for a day"],
  ["604800", "for a week"],
  ["31536000", "for a year"],
];

interface LinksProps {
  bucket: Bucket;
  paths: () => Promise<string[]> | string[];
  count: number;
}

// Links that work outside of this browser, too.
function Links({ bucket, paths, count }: LinksProps) {
  const [span, setSpan] = useState(spans[0]![0]);
  const { apiUrl = "" } = useView().projects?.find(({ id }) => id === project) ?? {};
  const fetchLinks = async () => {
    const wanted = [...(await paths())];
    if (bucket.public)
      return wanted.map((path) => `${apiUrl}/storage/v1/object/public/${encodePath(`${bucket.id}/${path}`)}`);
    const signed: { path: string; signedUrl: string | null }[] = [];
    while (wanted.length)
      signed.push(
        ...(await ask<typeof signed>("POST", `${objectsOf(bucket)}/sign-multi`, {
          path: wanted.splice(0, 1000),
          expiresIn: Number(span),
        })),
      );
    return signed.map(({ path, signedUrl }) => {
      if (!signedUrl) throw new Error(`“${path}” is no longer there.`);
      return apiUrl + signedUrl.slice(signedUrl.indexOf("/storage/v1/"));
    });
  };
  const what = count === 1 ? "link" : "links";
  return (
    <div className="linked">
      {bucket.public ? (
        <p className="hint">Anyone with the link can open it.</p>
      ) : (
        <Choice
          label={count === 1 ? "Link valid" : "Links valid"}
          value={span}
          options={spans}
          onChange={setSpan}
        />
      )}
      <Copy what={what} text={() => fetchLinks().then((links) => links.join("\n"))} title={`Copy ${what}`} />
    </div>
  );
}

interface ShareDialogProps extends LinksProps {
  onClose: () => void;
}

// Several files.
export const ShareDialog = ({ onClose, ...files }: ShareDialogProps) => (
  <Dialog title="Share files" onClose={onClose}>
    <Links {...files} />
    <footer>
      <button onClick={onClose}>Close</button>
    </footer>
  </Dialog>
);

interface FileDialogProps {
  bucket: Bucket;
  path: string; // whole
  entry: Entry;
  onClose: (changed: boolean) => void;
}

export function FileDialog({ bucket, path, entry, onClose }: FileDialogProps) {
  const [to, setTo] = useState(path);
  const { act, busy, failure } = useAction();
  const objects = objectsOf(bucket);
  const address = addressOfFile(bucket, path);
  const end = (action: Promise<unknown>) => action.then(() => onClose(true));
  const move = (event: FormEvent) => {
    event.preventDefault();
    act(() => end(ask("POST", objects + "/move", { from: path, to: to.trim() })));
  };
  const { size = 0, mimetype = "" } = entry.metadata ?? {};
  return (
    <Dialog title={entry.name} onClose={() => onClose(false)}>
      <form onSubmit={move}>
        <Preview key={entry.updated_at} address={address} type={mimetype} />
        <p className="hint">
          {sizeText(size)}, {mimetype}
        </p>
        <Links bucket={bucket} paths={() => [path]} count={1} />
        <Field label="Name" hint="Use a slash to put it in a folder." value={to} onChange={setTo} required>
          {to.trim() !== path && <Button busy={busy}>Move</Button>}
        </Field>
        <Failure text={failure} />
        <DialogEnd
          busy={busy}
          what="file"
          onDelete={() => act(() => end(ask("DELETE", objects, { paths: [path] })))}
        >
          <a className="button" href={address} download={entry.name}>
            <Icon name="down" /> Download
          </a>
          <button type="button" onClick={() => onClose(false)}>
            Close
          </button>
        </DialogEnd>
      </form>
    </Dialog>
  );
}
