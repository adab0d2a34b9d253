// Files on their way into the project's storage. They go on while the user looks at other pages.
import { Quoted, Unavailable, reasonIn } from "../shared/backend/request";
import { askService, encodePath } from "./gateway";
import { shared } from "./tasks";

export interface Upload {
  id: number;
  bucket: string;
  name: string;
  file: File;
  sent: number; // bytes
  state: "waiting" | "sending" | "done" | "failed";
  failure?: Error;
  exists?: boolean; // another file has this name
  control: AbortController;
}

const uploads = shared<Upload[]>([]);
export const useUploads = uploads.use;

const change = (id: number, changes: Partial<Upload>) =>
  uploads.set(uploads.get().map((upload) => (upload.id === id ? { ...upload, ...changes } : upload)));
export const forget = ({ id, control }: Upload) => {
  control.abort();
  uploads.set(uploads.get().filter((upload) => upload.id !== id));
};

// Leaving the page would end them.
addEventListener("beforeunload", (event) => {
  if (uploads.get().some(({ state }) => state === "waiting" || state === "sending")) event.preventDefault();
});

class Refused extends Error {
  constructor(
    readonly reason: Error,
    readonly status: number,
  ) {
    super(reason.message);
  }
}

async function sent(method: string, path: string, more: Omit<RequestInit, "method">) {
  const answer = await askService(method, path, more);
  if (answer.ok) return answer;
  throw new Refused(reasonIn(await answer.text()), answer.status);
}

// The line broke, or what came before it did is still being written.
const isBrief = (error: unknown) =>
  error instanceof Unavailable ||
  (error instanceof Refused && (error.status >= 500 || [409, 423].includes(error.status)));

const piece = 8 << 20; // bytes of a request: longer files go in several, each of which may be repeated

const base64 = (text: string) => btoa(String.fromCharCode(...new TextEncoder().encode(text)));

async function sendInPieces({ id, bucket, name, file, control }: Upload, replaces: boolean) {
  const version = { "tus-resumable": "1.0.0" };
  const { signal } = control;
  const about = {
    bucketName: bucket,
    objectName: name,
    contentType: file.type || "application/octet-stream",
  };
  const begun = await sent("POST", "/storage/v1/upload/resumable", {
    headers: {
      ...version,
      "upload-length": String(file.size),
      "upload-metadata": Object.entries(about)
        .map(([name, value]) => `${name} ${base64(value)}`)
        .join(","),
      ...(replaces && { "x-upsert": "true" }),
    },
    signal,
  });
  const location = begun.headers.get("location")!;
  const address = location.slice(location.indexOf("/storage/v1/")); // of the project itself before that
  const offsetOf = (answer: Response) => Number(answer.headers.get("upload-offset"));
  const next = (offset: number) =>
    sent("PATCH", address, {
      headers: {
        ...version,
        "content-type": "application/offset+octet-stream",
        "upload-offset": String(offset),
      },
      body: file.slice(offset, offset + piece),
      signal,
    }).then(offsetOf);

  let failures = 0;
  for (let offset = 0; offset < file.size;) {
    try {
      if (failures) offset = offsetOf(await sent("HEAD", address, { headers: version, signal }));
      if (offset < file.size) offset = await next(offset);
      failures = 0;
    } catch (error) {
      if (!isBrief(error) || ++failures > 5) throw error;
      await new Promise((resolve) => setTimeout(resolve, 500 * 2 ** failures));
    }
    change(id, { sent: offset });
  }
}

async function sendOne(upload: Upload, replaces: boolean) {
  const { id, bucket, name, file, control } = upload;
  change(id, { state: "sending", failure: undefined, exists: false });
  try {
    if (file.size > piece) await sendInPieces(upload, replaces);
    else
      await sent("POST", `/storage/v1/object/${encodePath(`${bucket}/${name}`)}`, {
        headers: {
          "content-type": file.type || "application/octet-stream",
          ...(replaces && { "x-upsert": "true" }),
        },
        body: file,
        signal: control.signal,
      });
    change(id, { state: "done", sent: file.size });
  } catch (error) {
    const failure = error instanceof Refused ? error.reason : (error as Error);
    const exists = failure instanceof Quoted && failure.more.error === "Duplicate";
    change(id, { state: "failed", failure, exists });
  }
}

let last = 0;
let line: Promise<unknown> = Promise.resolve(); // one after the other
const enqueue = (upload: Upload, replaces: boolean) =>
  (line = line.then(async () => {
    if (uploads.get().some(({ id }) => id === upload.id)) await sendOne(upload, replaces);
  }));

// Ends when all have arrived or failed.
export async function upload(bucket: string, files: { name: string; file: File }[]) {
  const added = files.map(({ name, file }): Upload => {
    const control = new AbortController();
    return { id: ++last, bucket, name, file, sent: 0, state: "waiting", control };
  });
  uploads.set([...uploads.get().filter(({ state }) => state !== "done"), ...added]);
  await Promise.all(added.map((upload) => enqueue(upload, false)));
}

export const replace = (upload: Upload) => {
  change(upload.id, { state: "waiting" });
  return enqueue(upload, true);
};

// ---------------------------------------------------------------------------------- Dropped folders

async function filesBelow(entry: FileSystemEntry): Promise<{ name: string; file: File }[]> {
  if (entry.isFile) {
    const file = await new Promise<File>((resolve, reject) =>
      (entry as FileSystemFileEntry).file(resolve, reject),
    );
    return [{ name: entry.fullPath.slice(1), file }];
  }
  const reader = (entry as FileSystemDirectoryEntry).createReader();
  const entries: FileSystemEntry[] = [];
  while (true) {
    const some = await new Promise<FileSystemEntry[]>((resolve, reject) =>
      reader.readEntries(resolve, reject),
    );
    if (!some.length) break;
    entries.push(...some);
  }
  return (await Promise.all(entries.map(filesBelow))).flat();
}

// All files that were dropped, with those in folders. What comes from other pages has no place on the disk.
export async function droppedFiles({ items }: DataTransfer) {
  const found = [...items].map((item) => {
    const entry = item.webkitGetAsEntry();
    const file = item.getAsFile();
    return entry ? filesBelow(entry) : file ? [{ name: file.name, file }] : [];
  });
  return (await Promise.all(found)).flat();
}
