// Moves a project to the hosted platform: where to, what is taken along, what stands in the way, and how far it is.
import { useEffect, useState, type FormEvent } from "react";
import { Button, Field, Notice, Reason, Switch } from "./parts";
import type { Finding, HostedConnection, Move, Project } from "./records";
import { Progress } from "./state";
import { backend, refresh } from "./store";

const moves = backend.moves!;

const phases: Record<string, string> = {
  revalidating: "Checking both projects",
  source_revalidation: "Checking this project",
  destination_revalidation: "Checking the hosted project",
  capturing: "Taking a copy. This project stops for that, and starts again afterwards",
  opening_capture: "Opening the copy",
  inspecting_capture: "Reading the copy",
  exporting: "Exporting the database",
  database_import: "Importing the database",
  buckets: "Creating the buckets, then the users and tables",
  database_verification: "Comparing the databases",
  files: "Copying the files, and comparing each one",
  customizations: "Adding policies and triggers",
  settings: "Copying the sign-in settings",
  function_secrets: "Copying the functions’ secrets",
  publishing_buckets: "Opening the buckets, and comparing everything once more",
};

const choices = [
  ["applicationData", "Rows of all tables", "Without them, only the tables themselves are taken along."],
  ["users", "Users", "With their passwords. They have to sign in again."],
  ["files", "Buckets and files", ""],
  ["authSettings", "Rules for email addresses", "Whether new users have to confirm theirs."],
] as const;

const Findings = ({ findings }: { findings: Finding[] }) => (
  <ul className="findings">
    {findings.map(({ code, message, objects }) => (
      <li key={code}>
        {message}
        {objects.length > 0 && (
          <ul>
            {objects.map((object) => (
              <li key={object}>{object}</li>
            ))}
          </ul>
        )}
      </li>
    ))}
  </ul>
);

function ConnectForm({ onConnected }: { onConnected: (connection: HostedConnection) => void }) {
  const [projectRef, setProjectRef] = useState("");
  const [accessToken, setAccessToken] = useState("");
  const [databaseUrl, setDatabaseUrl] = useState("");
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const connect = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    setFailure("");
    try {
      onConnected(await moves.connect({ projectRef, accessToken, databaseUrl }));
    } catch (error) {
      setFailure((error as Error).message);
    }
    setBusy(false);
  };
  return (
    <form className="card" onSubmit={connect}>
      <h2>Connect a hosted project</h2>
      <p>Create a new, empty project on the hosted platform first. Its dashboard shows what is needed here.</p>
      <Field
        label="Project reference"
        required
        pattern="[a-z0-9]{20}"
        title="20 small letters and digits"
        value={projectRef}
        onChange={setProjectRef}
      />
      <Field label="Access token" type="password" required value={accessToken} onChange={setAccessToken} />
      <Field
        label="Database URL"
        type="password"
        required
        value={databaseUrl}
        onChange={setDatabaseUrl}
        hint="With its password: postgresql://…"
      />
      {failure && (
        <Notice tone="bad" title="The project wasn’t connected.">
          <Reason text={failure} />
        </Notice>
      )}
      <footer>
        <Button className="primary" busy={busy}>
          {busy ? "Connecting…" : "Connect"}
        </Button>
      </footer>
    </form>
  );
}

function ReviewForm({
  project,
  connections,
  onReviewed,
}: {
  project: Project;
  connections: HostedConnection[];
  onReviewed: (move: Move) => void;
}) {
  const [connection, setConnection] = useState(connections[0]!.id);
  const [chosen, choose] = useState({ applicationData: true, users: true, files: true, authSettings: false });
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const review = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    setFailure("");
    try {
      const rest = { smtp: false, oauthProviders: [], functions: [], functionSecrets: [] };
      onReviewed(await moves.review(project.id, connection, { ...chosen, buckets: chosen.files, ...rest }));
    } catch (error) {
      setFailure((error as Error).message);
    }
    setBusy(false);
  };
  return (
    <form className="card" onSubmit={review}>
      <h2>Move to the hosted platform</h2>
      <p>This project stays as it is. What you change in it afterwards isn’t moved.</p>
      <div className="field">
        <label htmlFor="destination">Destination</label>
        <select id="destination" value={connection} onChange={(event) => setConnection(event.target.value)}>
          {connections.map(({ id, name, projectRef }) => (
            <option key={id} value={id}>
              {name} ({projectRef})
            </option>
          ))}
        </select>
      </div>
      {choices.map(([name, label, hint]) => (
        <Switch
          key={name}
          label={label}
          hint={hint}
          checked={chosen[name]}
          onChange={(checked) => choose({ ...chosen, [name]: checked })}
        />
      ))}
      <p className="hint">Edge functions stay here. Deploy them to the hosted project yourself.</p>
      {failure && (
        <Notice tone="bad" title="The move couldn’t be reviewed.">
          <Reason text={failure} project={project} />
        </Notice>
      )}
      {busy && <Progress text="Looking at both projects…" />}
      <footer>
        <Button className="primary" busy={busy}>
          Review
        </Button>
        <span className="hint">Nothing is moved yet.</span>
      </footer>
    </form>
  );
}

// How a move stands, and what can be done about it.
function Standing({ move, begin, cancel }: { move: Move; begin: () => void; cancel: () => void }) {
  const { status, plan, checklist, canResume } = move;
  const name = <bdi>{plan.target.name}</bdi>;
  if (status === "starting" || status === "running")
    return (
      <div className="card">
        <h2>Moving to {name}</h2>
        <Progress text={(phases[move.phase] ?? "Starting") + "…"} />
        <footer>
          <button onClick={cancel}>Cancel</button>
        </footer>
      </div>
    );
  if (status === "complete")
    return (
      <Notice tone="good" title="The project has been moved, and everything that arrived was compared.">
        <p>Before your users follow:</p>
        <ul className="findings">
          {checklist.map((step) => (
            <li key={step}>{step}</li>
          ))}
        </ul>
      </Notice>
    );
  if (status === "prepared")
    return (
      <div className="card">
        <h2>
          {plan.blockers.length ? "This stands in the way" : "Ready to move to "}
          {!plan.blockers.length && name}
        </h2>
        <Findings findings={plan.blockers.length ? plan.blockers : plan.warnings} />
        {!plan.blockers.length && (
          <footer>
            <button className="primary" onClick={begin}>
              Move now
            </button>
          </footer>
        )}
      </div>
    );
  return (
    <Notice tone="bad" title={status === "cancelled" ? "The move was cancelled." : "The move wasn’t finished."}>
      {move.error && <Reason text={move.error} />}
      {canResume ? (
        <p>
          <button onClick={begin}>Go on</button>
        </p>
      ) : (
        <p>It can’t go on from here. Review a new move, into a new and empty hosted project.</p>
      )}
    </Notice>
  );
}

export function MovePage({ project }: { project: Project }) {
  const [connections, setConnections] = useState<HostedConnection[] | null>(null);
  const [move, setMove] = useState<Move | null>(null);
  const [failure, setFailure] = useState("");
  const [adding, setAdding] = useState(false);
  const runs = move?.status === "starting" || move?.status === "running";

  const fail = (error: Error) => setFailure(error.message);
  const read = () => moves.list(project.id).then(([newest]) => setMove(newest ?? null), fail);
  useEffect(() => {
    moves.connections().then(setConnections, fail);
    read();
  }, []);
  useEffect(() => {
    if (!runs) return;
    const timer = setInterval(read, 1000);
    return () => {
      clearInterval(timer);
      refresh();
    };
  }, [runs]);
  const act = (action: (move: Move) => Promise<Move>) => () => {
    setFailure("");
    action(move!).then(setMove, fail);
  };

  if (!connections) return failure ? <Notice tone="bad">{<Reason text={failure} />}</Notice> : null;
  return (
    <>
      {failure && (
        <Notice tone="bad" onClose={() => setFailure("")}>
          <Reason text={failure} project={project} />
        </Notice>
      )}
      {move && <Standing move={move} begin={act(moves.begin)} cancel={act(moves.cancel)} />}
      {move?.capturedAt && !runs && (
        <p>
          <button onClick={() => void moves.remove(move).then(read, fail)}>Remove the copy</button>{" "}
          <span className="hint">
            The encrypted copy that was taken for this move is still on this computer.
            {move.canResume && " Without it, the move can’t go on."}
          </span>
        </p>
      )}
      {!runs && connections.length > 0 && !adding && (
        <>
          <ReviewForm key={connections[0]!.id} project={project} connections={connections} onReviewed={setMove} />
          <p>
            <button onClick={() => setAdding(true)}>Connect another hosted project</button>
          </p>
        </>
      )}
      {!runs && (connections.length === 0 || adding) && (
        <ConnectForm
          onConnected={(connection) => {
            setConnections([connection, ...connections.filter(({ id }) => id !== connection.id)]);
            setAdding(false);
          }}
        />
      )}
    </>
  );
}
