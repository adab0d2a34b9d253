// Encrypted copies of projects, which moves have made on this computer.
import * as api from "./hosted_api";
import { Button, Failure, dateOf } from "../../shared/parts/parts";
import { useAction } from "../../shared/parts/tasks";

const time = new Intl.DateTimeFormat("en", { dateStyle: "medium", timeStyle: "short" });

export const aboutCopies =
  "Each move works on an encrypted copy of the project, which stays until you remove it.";

// Copies take as much room as the project itself, so people can remove them.
export function Copies({ moves, removed }: { moves: api.Move[]; removed: (id: string) => void }) {
  const { act, busy, failure } = useAction();
  return (
    <>
      <Failure text={failure} />
      <ul className="rows">
        {moves.map((move) => (
          <li key={move.id}>
            <div>
              <time dateTime={dateOf(move.capturedAt!).toISOString()}>
                {time.format(dateOf(move.capturedAt!))}
              </time>
              {move.status === "damaged" ? (
                ", for a move whose record is damaged"
              ) : (
                <>
                  , for the move to <bdi>{move.plan.target.name}</bdi>
                </>
              )}
              {move.canResume && <p className="hint">That move can’t resume without it.</p>}
            </div>
            <Button busy={busy} onClick={() => act(async () => (await api.remove(move), removed(move.id)))}>
              Remove
            </Button>
          </li>
        ))}
      </ul>
    </>
  );
}
