// What the sections of the Studio have in common.
import { useState, type ReactNode } from "react";
import { Button, Dialog, Failure, Icon, Notice, Title } from "../shared/parts/parts";
import { useAction } from "../shared/parts/tasks";
import type { Refusal } from "./database";

interface SplitProps {
  title: string;
  home: string; // the address of the list alone
  chosen: boolean; // something in the list
  list: ReactNode;
  children: ReactNode;
}

// A list beside what was chosen in it. A small screen shows one or the other.
export const Split = ({ title, home, chosen, list, children }: SplitProps) => (
  <div className={chosen ? "split chosen" : "split"}>
    <nav className="side" aria-label={title}>
      <h1>{title}</h1>
      {list}
    </nav>
    <div className="pane">
      <a className="back" href={home}>
        <Icon name="back" /> {title}
      </a>
      {children}
    </div>
  </div>
);

// In place of what an address names, but nobody finds.
export const Missing = ({ what, name }: { what: string; name: string }) => (
  <div className="nothing">
    <Title>{what + " not found"}</Title>
    <p>There is no “{name}” here. It may have been deleted or renamed.</p>
  </div>
);

// A line at the upper edge, once somebody has waited for a moment.
export const Loading = () => <div className="late" role="progressbar" aria-label="Loading" />;

// What the database said against some SQL, and about which columns, if that is known.
export const Fault = ({ failure, about }: { failure: Refusal; about?: string }) => (
  <Notice tone="bad" title={(about ? about + ": " : "") + failure.message}>
    {failure.more?.detail && <p>{failure.more.detail}</p>}
    {failure.more?.hint && <p>{failure.more.hint}</p>}
  </Notice>
);

interface DialogEndProps {
  children: ReactNode; // buttons
  busy: boolean;
  what: string; // that can be deleted
  question?: string;
  onDelete?: () => void;
}

// The buttons of a dialog. Deleting asks once more.
export function DialogEnd({ children, busy, what, question, onDelete }: DialogEndProps) {
  const [asks, setAsks] = useState(false);
  if (!asks)
    return (
      <footer>
        {children}
        {onDelete && (
          <button type="button" className="danger last" onClick={() => setAsks(true)}>
            Delete {what}
          </button>
        )}
      </footer>
    );
  return (
    <footer>
      <span>{question ?? `Delete this ${what}?`}</span>
      <button type="button" autoFocus onClick={() => setAsks(false)}>
        Cancel
      </button>
      <Button type="button" className="danger" busy={busy} onClick={onDelete}>
        Delete
      </Button>
    </footer>
  );
}

interface DeleteDialogProps {
  title: string;
  deed?: string; // on the button
  children?: ReactNode; // what else there is to know
  onDelete: () => Promise<unknown>;
  onClose: () => void;
}

// Asks before something goes for good, and stays open where it doesn't go. It begins on "Cancel", as all such
// questions do: the next key may have been meant for the page.
export function DeleteDialog({ title, deed = "Delete", children, onDelete, onClose }: DeleteDialogProps) {
  const { act, busy, failure } = useAction();
  return (
    <Dialog title={title} onClose={onClose}>
      {children}
      <Failure text={failure} />
      <footer>
        <button onClick={onClose}>Cancel</button>
        <Button className="danger" busy={busy} onClick={() => act(onDelete)}>
          {deed}
        </Button>
      </footer>
    </Dialog>
  );
}

const dates = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });
export const Time = ({ at }: { at: Date }) => <time dateTime={at.toISOString()}>{dates.format(at)}</time>;
