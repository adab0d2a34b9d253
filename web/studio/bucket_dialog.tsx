// A bucket, and the rules for its files.
import { useState, type FormEvent } from "react";
import { Button, Dialog, Failure, Field, Switch, sizeText } from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { literal, look } from "./database";
import { DialogEnd } from "./parts";
import { project } from "./place";
import { StorageHint, useStorageSettings } from "./storage_settings";
import { ask } from "./tasks";

export interface Bucket {
  id: string;
  public: boolean;
  file_size_limit: number | null;
  allowed_mime_types: string[] | null;
}

export const buckets = `/api/platform/storage/${project}/buckets`;

// "20 MB", or the bytes where that would be rounded.
function limitText(bytes: number | null) {
  if (bytes === null) return "";
  const text = sizeText(bytes);
  return text.includes(".") || text.includes(",") || text.endsWith("bytes") ? String(bytes) : text;
}

// Who may upload, besides the service key: the policies for new rows of storage.objects decide, except those for
// other buckets.
async function readPolicies(bucket: string) {
  const rule = "pg_get_expr(coalesce(polwithcheck, polqual), polrelid)";
  const { rows } = await look(
    "select polname as name from pg_policy where polrelid = to_regclass('storage.objects') and polpermissive " +
      `and polcmd in ('a', '*') and (${rule} !~ 'bucket_id' or strpos(${rule}, ${literal(literal(bucket))}) > 0) order by 1`,
  );
  return rows.map(({ name }) => `“${name}”`);
}

function Uploaders({ bucket }: { bucket: string }) {
  const { value } = useLoaded(() => readPolicies(bucket), [bucket]);
  return (
    <p className="hint">
      <a href="#/tables/storage/objects/structure/policies" target="_blank">
        Policies
      </a>{" "}
      say who can upload files here without the service key
      {value && (value.length ? `: ${value.join(", ")}.` : ". There are none for that yet, so nobody can.")}
    </p>
  );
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
  const settings = useStorageSettings();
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
          hint="Anyone who has a file’s link can open it, without a key."
          checked={open}
          onChange={setOpen}
        />
        <Uploaders bucket={bucket?.id ?? name.trim()} />
        <Field
          label="Maximum file size (optional)"
          placeholder={settings ? sizeText(settings.fileSizeLimit) : undefined}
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
        <StorageHint settings={settings} />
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
