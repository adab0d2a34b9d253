// How a move that was begun goes on, or how it ended.
import { useEffect, useState } from "react";
import { RenewAccess } from "./destination";
import { platform } from "./hosted_accounts";
import * as api from "./hosted_api";
import { Things } from "./move_review";
import { Button, Failure, Subtitle, saveFile } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { Progress } from "../../shared/parts/state";
import { useAction, useLoaded } from "../../shared/parts/tasks";
import { isAbout } from "../../shared/parts/failures";

type Applies = (selection: api.Selection) => boolean;

// What people see of the phases that a move goes through, in their order.
const stages: [title: string, phases: Record<string, string>, applies?: Applies][] = [
  [
    "Check both projects",
    {
      revalidating: "Checking this project",
      source_revalidation: "Checking this project",
      destination_revalidation: "Checking the hosted project",
    },
  ],
  ["Copy this project", { capturing: "Copying this project, while it’s stopped" }],
  ["Open the copy", { opening_capture: "Opening the copy", inspecting_capture: "Checking the copy" }],
  [
    "Move the database",
    {
      exporting: "Exporting the database",
      database_import: "Importing the database",
      buckets: "Creating buckets, users and tables",
      database_verification: "Comparing the databases",
    },
  ],
  ["Move the files", { files: "Moving and comparing the files" }, ({ files }) => files],
  [
    "Move the settings",
    {
      customizations: "Adding policies and triggers",
      settings: "Setting up the sign-in",
      function_secrets: "Copying secrets",
      functions: "Deploying edge functions",
    },
  ],
  ["Compare everything", { publishing_buckets: "Comparing everything once more" }],
];

const words: Record<string, string> = Object.assign({}, ...stages.map(([, phases]) => phases));

// The hosted project is looked at a second time once there is a copy.
const stageOf = ({ phase, capturedAt }: api.Move) =>
  phase === "destination_revalidation" && capturedAt ? 2 : stages.findIndex(([, phases]) => phase in phases);

export function Moving({ move, cancel }: { move: api.Move; cancel: () => Promise<unknown> }) {
  const [arrived, setArrived] = useState(0);
  const [cancelled, setCancelled] = useState(false);
  const { act, failure } = useAction();
  const { selection, inventory, target } = move.plan;
  const current = stageOf(move);
  const copiesFiles = move.phase === "files" && inventory.files > 0;
  useEffect(() => {
    if (copiesFiles) api.filesArrived(move.id).then(setArrived, () => {}); // which is told again soon
  }, [move, copiesFiles]);
  const count = ` (${arrived.toLocaleString("en")} of ${inventory.files.toLocaleString("en")})`;
  return (
    <section className="card">
      <Subtitle>
        Moving to <bdi>{target.name}</bdi> on {platform}
      </Subtitle>
      <ol className="stages">
        {stages.map(
          ([title, , applies], stage) =>
            applies?.(selection) !== false && (
              <li
                key={title}
                className={"state " + (stage < current ? "complete" : stage === current ? "busy" : "")}
                aria-current={stage === current ? "step" : undefined}
              >
                {title}
                {copiesFiles && stage === current && count}
                {stage < current && <span className="unseen">: done</span>}
              </li>
            ),
        )}
      </ol>
      <Progress
        key={move.phase + cancelled}
        text={(cancelled ? "Stopping at the next safe point" : (words[move.phase] ?? "Starting")) + "…"}
        part={copiesFiles && !cancelled ? arrived / inventory.files : undefined}
      />
      <Failure text={failure} />
      <footer>
        {!cancelled && (
          <button onClick={() => act(async () => (await cancel(), setCancelled(true)))}>
            Cancel the move
          </button>
        )}
        <span className="hint">You can leave this page, but don’t quit Kivo Desktop or sign out of it.</span>
      </footer>
    </section>
  );
}

function SavedSql({ project }: { project: Project }) {
  const { value } = useLoaded(() => api.savedSql(project.id), []);
  const save = () => saveFile(project.name + ".sql", "application/sql", value!.join("\n\n"));
  return value?.length ? <button onClick={save}>Download saved SQL</button> : null;
}

interface EndedProps {
  project: Project;
  move: api.Move;
  begin: () => Promise<unknown>;
  plan: () => void; // another move
  reconnect: () => void; // the hosted project, with another password
}

const wasClosed = "Application stopped during migration";

// Some failures need another review, or another project over there.
const canGoOn = ({ canResume, error }: api.Move) => canResume && !isAbout(error, "review");

export function Ended({ project, move, begin, plan, reconnect }: EndedProps) {
  const { act, busy, failure } = useAction();
  const { status, plan: planned } = move;
  const closed = isAbout(move.error, "quit"); // it is back
  const error = closed ? wasClosed : move.error;
  if (status === "complete")
    return (
      <section className="card">
        <Subtitle>
          The move to <bdi>{planned.target.name}</bdi> on {platform} is complete
        </Subtitle>
        <p>Everything you chose has arrived, exactly as it was here.</p>
        <h3>Before you switch over</h3>
        <Things all={move.checklist} />
        <footer>
          <SavedSql project={project} />
          <button onClick={plan}>Move again</button>
        </footer>
      </section>
    );
  const goesOn = canGoOn(move);
  const noAccess = api.isAccess(error ?? "");
  const needsStart = !move.capturedAt && project.state !== "running"; // to be copied
  let outlook = "It can resume where it stopped.";
  if (goesOn && needsStart) outlook = "Start this project, then resume the move.";
  if (!goesOn) outlook = "Nothing has been moved yet.";
  if (!goesOn && move.databaseStarted)
    outlook =
      "It can’t resume, and part of it has arrived. Delete the hosted project and start over with a new one.";
  return (
    <>
      <section className="card">
        <Subtitle>
          The move to <bdi>{planned.target.name}</bdi> on {platform}{" "}
          {status === "cancelled" && !closed ? "was cancelled" : "wasn’t finished"}
        </Subtitle>
        {(closed || status !== "cancelled") && <Failure text={error} project={project} />}
        <p>{outlook}</p>
        <Failure text={failure} project={project} />
        <footer>
          {goesOn && !noAccess && !needsStart && (
            <Button className="primary" busy={busy} onClick={() => act(begin)}>
              Resume
            </Button>
          )}
          {goesOn && isAbout(error, "databaseAddress") && (
            <button onClick={reconnect}>Enter its password again</button>
          )}
          <button className={goesOn ? "" : "primary"} onClick={plan}>
            Start over
          </button>
        </footer>
      </section>
      {goesOn && noAccess && (
        <RenewAccess projectRef={planned.target.projectRef} onConnected={() => void act(begin)} />
      )}
    </>
  );
}
