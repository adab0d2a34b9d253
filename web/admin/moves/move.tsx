// Moves a project to the hosted platform: where to, what is taken along, what stands in the way, how far it is.
import { useCallback, useEffect, useState } from "react";
import { Copies, aboutCopies } from "./copies";
import { Destination } from "./destination";
import * as api from "./hosted_api";
import { ChoiceForm, choiceOf, usual } from "./move_choice";
import { Review } from "./move_review";
import { Ended, Moving } from "./move_standing";
import { Creating } from "./new_hosted";
import { Button, Notice, Reason } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { refresh, useView } from "../../shared/backend/store";
import { useAction } from "../../shared/parts/tasks";

const isRunning = (move: api.Move) => move.status === "starting" || move.status === "running";

// A project that a move has left stopped, as it was asked to or because it was cut off.
function Stopped({
  move,
  project,
  changed,
}: {
  move: api.Move;
  project: Project;
  changed: (move: api.Move) => void;
}) {
  const { act, busy, failure } = useAction();
  const start = async () => {
    changed(await api.startSource(move));
    await refresh();
  };
  return (
    <Notice title="This project is still stopped.">
      <p>It was stopped for the move, so that nothing changes in it meanwhile.</p>
      {failure && <Reason text={failure} project={project} />}
      {move.plan.selection.keepSourceStopped && (
        <Button busy={busy} onClick={() => act(start)}>
          Start it again
        </Button>
      )}
    </Notice>
  );
}

// Follows a move while it runs.
function useFollowed(move: api.Move | undefined, tell: (now: api.Move) => void) {
  const runs = !!move && isRunning(move);
  useEffect(() => {
    if (!runs) return;
    let left = false;
    const look = async () => {
      const now = await api.move(move.id).catch(() => null); // whose reason is shown above every page
      if (left) return;
      if (now) tell(now);
      timer = window.setTimeout(look, 1000);
    };
    let timer = window.setTimeout(look, 1000);
    return () => {
      left = true;
      clearTimeout(timer);
      void refresh();
    };
  }, [runs, move?.id, tell]);
}

// The project that the move goes to, or another one where people have forgotten that.
const existing = (connections: api.HostedConnection[], move?: api.Move) =>
  (connections.find(({ id }) => id === move?.connectionId) ?? connections[0])?.id ?? "";

type Step = "destination" | "choice" | "move";

// A project's moves and where it can go, with what the user has chosen so far.
function useMoves(project: Project) {
  const [connections, setConnections] = useState<api.HostedConnection[] | null>(null);
  const [moves, setMoves] = useState<api.Move[]>([]);
  const [step, go] = useState<Step>("move");
  const [connection, setConnection] = useState("");
  const [choice, setChoice] = useState<api.Choice>(usual);
  const [reviewed, setReviewed] = useState<api.Choice>(usual); // for the newest move
  const [failure, setFailure] = useState("");
  const [move] = moves;

  const show = useCallback(
    (move: api.Move) => setMoves((moves) => [move, ...moves.filter(({ id }) => id !== move.id)]),
    [],
  );
  const read = useCallback(async () => {
    setFailure("");
    const [moves, connections] = await Promise.all([api.moves(project.id), api.connections()]);
    setMoves(moves);
    setConnections(connections);
    const choice = moves[0] ? choiceOf(moves[0]) : usual;
    setChoice(choice);
    setReviewed(choice);
    setConnection(existing(connections, moves[0]));
  }, [project.id]);
  const readAgain = useCallback(() => void read().catch((error: Error) => setFailure(error.message)), [read]);
  useEffect(readAgain, [readAgain]);
  useFollowed(move, show);

  const begin = async () => show(await api.begin(move!));
  const review = async (choice: api.Choice, options?: api.Options) => {
    const plan = await api.review(project.id, connection, choice, options);
    const stale = moves.filter(({ status }) => status === "prepared"); // nobody will carry them out
    for (const { id } of stale) api.remove({ id }).catch(() => {});
    setMoves([plan, ...moves.filter((move) => !stale.includes(move))]);
    const settled = { ...choice, selection: plan.plan.selection };
    setChoice(settled);
    setReviewed(settled);
    go("move");
  };
  const connected = (connection: api.HostedConnection) => {
    setConnections((all) => [connection, ...(all ?? []).filter(({ id }) => id !== connection.id)]);
    setConnection(connection.id);
    go(move?.canResume && move.connectionId === connection.id ? "move" : "choice");
  };

  // Without what was changed since the review
  const goBack = () => {
    setChoice(reviewed);
    setConnection(existing(connections!, move));
    go("move");
  };

  return {
    moves,
    setMoves,
    connections,
    connection,
    setConnection,
    choice,
    setChoice,
    reviewed,
    step,
    go,
    goBack,
    failure,
    readAgain,
    show,
    begin,
    review,
    connected,
  };
}

export function MovePage({ project }: { project: Project }) {
  const { creations } = useView();
  const known = useMoves(project);
  const { moves, connections, choice, step, go, failure, begin, review, connected } = known;
  const [move] = moves;

  const trouble = failure && (
    <Notice tone="bad">
      <Reason text={failure} project={project} />
      {!connections && <button onClick={known.readAgain}>Try again</button>}
    </Notice>
  );
  if (!connections) return trouble || null;
  if (move && isRunning(move)) return <Moving key={move.id} move={move} cancel={() => api.cancel(move)} />;

  const back = move && known.goBack;
  const needsStart =
    project.state !== "running" && (step === "choice" || !move || move.status === "prepared");
  let page;
  if (creations[project.id]) page = <Creating owner={project} onConnected={connected} />;
  else if (step === "destination" || (!connections.length && (step === "choice" || !move)))
    page = (
      <Destination
        project={project}
        onConnected={connected}
        close={back ?? (connections.length ? () => go("choice") : undefined)}
      />
    );
  else if (needsStart)
    page = (
      <Notice>
        <p>Start the project first. What it holds can only be looked at while it runs.</p>
      </Notice>
    );
  else if (step === "choice" || !move)
    page = (
      <ChoiceForm
        project={project}
        connections={connections}
        connection={known.connection}
        setConnection={known.setConnection}
        choice={choice}
        setChoice={known.setChoice}
        review={review}
        addDestination={() => go("destination")}
        close={back}
      />
    );
  else if (move.status === "prepared")
    page = (
      <Review
        key={move.id}
        move={move}
        choice={known.reviewed}
        begin={begin}
        review={review}
        change={() => go("choice")}
        goElsewhere={() => go("destination")}
      />
    );
  else {
    // What has arrived somewhere can only go somewhere else now.
    const plan = () => go(move.databaseStarted ? "destination" : "choice");
    page = (
      <Ended
        key={move.id + move.updatedAt}
        project={project}
        move={move}
        begin={begin}
        plan={plan}
        reconnect={() => go("destination")}
      />
    );
  }
  const copies = moves.filter(({ capturedAt }) => capturedAt);
  const leftStopped = move?.sourceWasRunning && !move.sourceResumed && project.state === "stopped";
  return (
    <>
      {trouble}
      {leftStopped && <Stopped move={move!} project={project} changed={known.show} />}
      {page}
      {copies.length > 0 && (
        <section className="copies">
          <h2>Copies on this computer</h2>
          <p className="hint">{aboutCopies}</p>
          <Copies
            moves={copies}
            removed={(removed) => known.setMoves(moves.filter(({ id }) => id !== removed))}
          />
        </section>
      )}
    </>
  );
}
