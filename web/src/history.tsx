// What was done with a project, as the application recorded it.
import { useEffect, useState } from "react";
import { Notice, Reason, dateOf } from "./parts";
import type { Operation, Project } from "./records";
import { backend } from "./store";

const kinds: Record<string, string> = {
  create: "Create",
  start: "Start",
  stop: "Stop",
  update: "Change settings",
  delete: "Delete",
  export: "Back up",
  restore: "Restore from a backup",
  "migration.plan": "Review a move",
};

const ends: Record<Operation["status"], string> = {
  pending: "Waiting",
  running: "In progress",
  complete: "Done",
  failed: "Failed",
  interrupted: "Interrupted",
};

const concerns = (project: Project) => (operation: Operation) =>
  operation.projectId === project.id || (operation.result as Project | null)?.id === project.id;

const time = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

export function History({ project }: { project: Project }) {
  const [operations, setOperations] = useState<Operation[] | null>(null);
  const [failure, setFailure] = useState("");
  useEffect(() => {
    backend.history!().then(
      (all) => setOperations(all.filter(concerns(project))),
      (error: Error) => setFailure(error.message),
    );
  }, [project]); // which changes with whatever is done

  if (failure)
    return (
      <Notice tone="bad">
        <p>{failure}</p>
      </Notice>
    );
  if (operations?.length === 0)
    return (
      <Notice>
        <p>Nothing has happened to this project recently.</p>
      </Notice>
    );
  return (
    <ol className="history">
      {operations?.map(({ id, kind, status, createdAt, error }) => (
        <li key={id}>
          <span>{kinds[kind] ?? kind}</span>
          <span className={"state " + status}>{ends[status]}</span>
          <time dateTime={dateOf(createdAt).toISOString()}>{time.format(dateOf(createdAt))}</time>
          {error && (
            <div>
              <Reason text={error} project={project} />
            </div>
          )}
        </li>
      ))}
    </ol>
  );
}
