// What was done with a project, as the application recorded it.
import { Notice, Reason, dateOf } from "../../shared/parts/parts";
import type { Operation, Project } from "../../shared/backend/records";
import { backend } from "../../shared/backend/store";
import { moves } from "../moves/hosted_api";
import { useLoaded } from "../../shared/parts/tasks";

const kinds: Record<string, string> = {
  create: "Create",
  start: "Start",
  stop: "Stop",
  restart: "Restart",
  update: "Change settings",
  delete: "Delete",
  export: "Back up",
  restore: "Restore from a backup",
  transfer: "Change the organization",
  "migration.plan": "Review a move",
  move: "Move",
  "functions.configure": "Turn edge functions on or off",
  "functions.deploy": "Deploy an edge function",
  "functions.delete": "Delete an edge function",
  "functions.secret": "Change a secret",
};

// An assistant's calls are known by the names of its tools: "mcp:list_tables".
function nameOf({ kind, result }: Pick<Operation, "kind" | "result">) {
  if (kind === "functions.configure" && result)
    return (result as { enabled: boolean }).enabled ? "Turn on edge functions" : "Turn off edge functions";
  return kinds[kind] ?? kind.replace("mcp:", "Assistant: ").replaceAll("_", " ").replace("sql", "SQL");
}

const ends: Record<string, string> = {
  pending: "Waiting",
  running: "In progress",
  complete: "Done",
  failed: "Failed",
  interrupted: "Interrupted",
  cancelled: "Cancelled",
};

const concerns = (project: Project) => (operation: Operation) =>
  operation.projectId === project.id || (operation.result as Project | null)?.id === project.id;

// Read again whenever the project changes, which it does with whatever is done.
export const useHistory = (project: Project, kind?: string) =>
  useLoaded(async () => (await backend.history!(kind)).filter(concerns(project)), [project]);

// Moves that have begun, which the application records apart.
const movesOf = async (project: Project) =>
  (await moves(project.id))
    .filter(({ status }) => status in ends)
    .map((move) => ({ ...move, kind: "move", createdAt: move.capturedAt ?? move.updatedAt }));

const time = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

export function History({ project }: { project: Project }) {
  const { value, failure } = useHistory(project);
  const { value: moved = [] } = useLoaded(() => movesOf(project), [project]);
  const operations = value && [...value, ...moved].sort((one, other) => other.createdAt - one.createdAt);
  if (failure)
    return (
      <Notice tone="bad">
        <p>{failure.message}</p>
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
      {operations?.map((operation) => {
        const { id, status, createdAt, error } = operation;
        return (
          <li key={id}>
            <span>{nameOf(operation)}</span>
            <span className={"state " + status}>{ends[status]}</span>
            <time dateTime={dateOf(createdAt).toISOString()}>{time.format(dateOf(createdAt))}</time>
            {error && (
              <div>
                <Reason text={error} project={project} />
              </div>
            )}
          </li>
        );
      })}
    </ol>
  );
}
