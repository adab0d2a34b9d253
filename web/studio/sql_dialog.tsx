// A dialog that puts SQL together. It shows the text, and runs it or leaves it to the editor.
import { useEffect, useState, type FormEvent, type ReactNode } from "react";
import { Button, Dialog, Failure } from "../shared/parts/parts";
import { useAction } from "../shared/parts/tasks";
import { readCatalogue } from "./catalogue";
import { run } from "./database";
import { begin } from "./queries";

interface SqlDialogProps {
  title: string;
  deed: string; // on the button that runs it
  sql: string; // empty while there is nothing to do
  children: ReactNode; // what there is to choose
  onDone: () => void;
  onClose: () => void;
}

export function SqlDialog({ title, deed, sql, children, onDone, onClose }: SqlDialogProps) {
  const { act, busy, failure } = useAction();
  const [control] = useState(() => new AbortController());
  useEffect(() => () => control.abort(), [control]); // who closes it doesn't want it any more
  const submit = (event: FormEvent) => {
    event.preventDefault();
    act(async () => {
      await run(sql, control.signal);
      await readCatalogue();
      onDone();
    });
  };
  return (
    <Dialog title={title} onClose={onClose}>
      <form className="made" onSubmit={submit}>
        {children}
        <details>
          <summary>SQL</summary>
          <pre className="whole" tabIndex={0}>
            {sql}
          </pre>
        </details>
        <Failure text={failure} />
        <footer>
          <Button className="primary" busy={busy} disabled={!sql.trim()}>
            {deed}
          </Button>
          <button type="button" onClick={() => begin(sql)} disabled={!sql.trim()}>
            Edit as SQL
          </button>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
        </footer>
      </form>
    </Dialog>
  );
}
