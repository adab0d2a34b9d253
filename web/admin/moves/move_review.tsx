// What a review of a move has found: what would move, what stands in the way, and what to know before.
import { platform } from "./hosted_accounts";
import type { Choice, Finding, Move } from "./hosted_api";
import { mendOf, withSelection, type Mend } from "./move_words";
import { Button, Failure, Subtitle, sizeText } from "../../shared/parts/parts";
import { Progress } from "../../shared/parts/state";
import { useAction } from "../../shared/parts/tasks";

export const Things = ({ all }: { all: string[] }) => (
  <ul>
    {all.map((one) => (
      <li key={one}>{one}</li>
    ))}
  </ul>
);

const plural = (count: number, one: string) =>
  `${count.toLocaleString("en")} ${one}${count === 1 ? "" : "s"}`;

function contents({ plan: { selection, inventory } }: Move) {
  const { applicationTables, applicationRows, users, buckets, files, fileBytes } = inventory;
  const { applicationData, dataTables, functions, functionSecrets } = selection;
  const rows = !applicationData
    ? ", without rows"
    : dataTables
      ? `, ${dataTables.length.toLocaleString("en")} of them with rows`
      : ` with ${plural(applicationRows, "row")}`;
  const lines: [count: number | undefined, line: string][] = [
    [applicationTables, plural(applicationTables, "table") + rows],
    [selection.users ? users : 0, plural(users, "user")],
    [selection.buckets ? buckets : 0, plural(buckets, "bucket")],
    [selection.files ? files : 0, `${plural(files, "file")} (${sizeText(fileBytes)})`],
    [functions?.length, plural(functions?.length ?? 0, "edge function")],
    [functionSecrets?.length, plural(functionSecrets?.length ?? 0, "secret")],
  ];
  const some = lines.flatMap(([count, line]) => (count ? [line] : []));
  return some.length ? some : ["Only settings: this project has no tables, users or files yet"];
}

interface ReviewProps {
  move: Move;
  choice: Choice; // which it is a review of
  begin: () => Promise<unknown>;
  review: (choice: Choice) => Promise<unknown>; // again
  change: () => void;
  goElsewhere: () => void;
}

export function Review({ move, choice, begin, review, change, goElsewhere }: ReviewProps) {
  const { blockers, warnings, target, selection } = move.plan;
  const { act, busy, failure } = useAction();
  const blocked = blockers.length > 0;
  // Credentials that were entered for this review can't be read again after a reload.
  const complete =
    !move.replacementSettingsRef || choice.mailServer || Object.keys(choice.credentials).length;
  const again = (choice: Choice) => (complete ? void act(() => review(choice)) : change());
  const mend = (mend: Mend) => {
    if (mend.elsewhere) goElsewhere();
    else if (!mend.change) change();
    else again(withSelection(choice, mend.change(choice.selection)));
  };
  const list = (findings: Finding[]) => (
    <ul className="findings">
      {findings.map((finding) => {
        const { message, objects } = finding;
        const how = mendOf(finding);
        return (
          <li key={finding.code}>
            {message}
            {objects.length > 0 && !message.includes(objects[0]!) && <Things all={objects} />}
            {how && (
              <p>
                <Button busy={busy} onClick={() => mend(how)}>
                  {how.title}
                </Button>
              </p>
            )}
          </li>
        );
      })}
    </ul>
  );
  return (
    <section className="card">
      <Subtitle>
        {blocked ? "This stands in the way of the move to " : "Ready to move to "}
        <bdi>{target.name}</bdi> on {platform}
      </Subtitle>
      {blocked ? (
        list(blockers)
      ) : (
        <>
          <Things all={contents(move)} />
          {warnings.length > 0 && <h3>Good to know</h3>}
          {list(warnings)}
          <p>
            This project keeps everything. It stops while it’s copied, and then{" "}
            {selection.keepSourceStopped ? "stays stopped" : "starts again"}. Its saved SQL, allowed origins
            and backups aren’t moved.
          </p>
        </>
      )}
      <Failure text={failure} />
      {busy && <Progress text="Comparing both projects…" />}
      <footer>
        {blocked ? (
          <Button busy={busy} className="primary" onClick={() => again(choice)}>
            Review again
          </Button>
        ) : (
          <Button busy={busy} className="primary" onClick={() => act(begin)}>
            Move now
          </Button>
        )}
        <Button busy={busy} onClick={change}>
          Change
        </Button>
      </footer>
    </section>
  );
}
