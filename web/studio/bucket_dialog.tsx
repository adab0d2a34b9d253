// A bucket, and the rules for its files.
import { useState, type FormEvent } from "react";
import { Button, Dialog, Failure, Field, Switch, sizeText } from "../shared/parts/parts";
import { useView } from "../shared/backend/store";
import { useAction } from "../shared/parts/tasks";
import { DialogEnd } from "./parts";
import { project } from "./place";
import { ask } from "./tasks";

export interface Bucket {
  id: string;
  public: boolean;
  file_size_limit: number | null;
  allowed_mime_types: string[] | null;
}

export const buckets = `/api/platform/storage/${project}/buckets`;

export async function allBuckets() {
  const all: Bucket[] = [];
  const most = 1000;
  while (all.length % most === 0) {
    const page = await ask<Bucket[]>("GET", `${buckets}?limit=${most}&offset=${all.length}`);
    if (!page.length) break;
    all.push(...page);
  }
  return all;
}

// That the project takes, whatever a bucket allows.
export const useLargestFile = () =>
  useView().projects?.find(({ id }) => id === project)?.storage.fileSizeLimit ?? Infinity;

// "20 MB", or the bytes where that would be rounded.
function limitText(bytes: number | null) {
  if (bytes === null) return "";
  const text = sizeText(bytes);
  return text.includes(".") || text.includes(",") || text.endsWith("bytes") ? String(bytes) : text;
}

interface BucketDialogProps {
  bucket: Bucket | null; // null: a new one
  onClose: (name?: string) => void; // its name, or none once it is deleted, if something was changed
}

export function BucketDialog({ bucket, onClose }: BucketDialogProps) {
  const [name, setName] = useState("");
  const [open, setOpen] = useState(bucket?.public ?? false);
  const [limit, setLimit] = useState(limitText(bucket?.file_size_limit ?? null));
  const [types, setTypes] = useState(bucket?.allowed_mime_types?.join(", ") ?? "");
  const { act, busy, failure } = useAction();
  const largest = useLargestFile();
  const one = `${buckets}/${encodeURIComponent(bucket?.id ?? "")}`;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    act(async () => {
      const rules = {
        public: open,
        file_size_limit: limit.trim() || null,
        allowed_mime_types: types.trim() ? types.trim().split(/[\s,]+/) : null,
      };
      if (bucket) await ask("PATCH", one, rules);
      else await ask("POST", buckets, { id: name.trim(), ...rules });
      onClose(bucket?.id ?? name.trim());
    });
  };
  const remove = async () => {
    await ask("POST", one + "/empty", {});
    await ask("DELETE", one, {});
    onClose("");
  };
  return (
    <Dialog title={bucket ? bucket.id : "New bucket"} onClose={() => onClose()}>
      <form onSubmit={submit}>
        {!bucket && <Field label="Name" value={name} onChange={setName} required />}
        <Switch
          label="Public"
          hint={
            (open
              ? "Anyone who has a file’s link can open it, without a key."
              : "Only people you allow, or who have a signed link, can open the files.") +
            (bucket ? "" : " You choose who can upload once the bucket is there.")
          }
          checked={open}
          onChange={setOpen}
        />
        <Field
          label="Maximum file size (optional)"
          placeholder={sizeText(largest)}
          hint="Such as 20 MB"
          value={limit}
          onChange={setLimit}
        />
        <Field
          label="Allowed file types (optional)"
          placeholder="image/*, application/pdf"
          value={types}
          onChange={setTypes}
        />
        <Failure text={failure} />
        <DialogEnd
          busy={busy}
          what="bucket"
          question="Delete the bucket with all its files?"
          onDelete={bucket ? () => act(remove) : undefined}
        >
          <Button className="primary" busy={busy}>
            {bucket ? "Save" : "Create bucket"}
          </Button>
          <button type="button" onClick={() => onClose()}>
            Cancel
          </button>
        </DialogEnd>
      </form>
    </Dialog>
  );
}
