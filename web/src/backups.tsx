// Projects leave in one encrypted file, and come back as new ones.
import { useRef, useState, type DragEvent, type FormEvent } from "react";
import { PasswordField, newPassword } from "./new_project";
import { Back, Button, Field, Notice, Reason, Title } from "./parts";
import type { Project } from "./records";
import { goOn, linkTo } from "./route";
import { Progress } from "./state";
import { backend, refresh } from "./store";

const doing: Record<string, string> = {
  waiting_for_project: "Waiting until nothing else is under way",
  encrypting: "Writing and encrypting the backup",
  validating_archive: "Checking and unpacking the backup",
  verifying_services: "Starting the project to see that everything works",
  finishing_restore: "Stopping it again",
  stopping: "Stopping the project",
  starting: "Starting the project again",
};

const textOf = (phase: string) => (doing[phase] ?? phase) + "…";

const megabytes = (size: number) =>
  size < 1e6 ? "less than 1 MB" : Math.round(size / 1e6).toLocaleString("en") + " MB";

export function Backup({ project }: { project: Project }) {
  const [passphrase, setPassphrase] = useState("");
  const [again, setAgain] = useState("");
  const [phase, setPhase] = useState("");
  const [failure, setFailure] = useState("");
  const [url, setUrl] = useState("");
  const runs = project.state === "running";

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (again !== passphrase) return setFailure("The two passphrases are different.");
    setFailure("");
    setUrl("");
    try {
      if (runs) {
        setPhase("stopping");
        await backend.stop(project.id);
      }
      const { downloadUrl } = await backend.backups!.save(project.id, passphrase, setPhase);
      setUrl(downloadUrl);
      setPassphrase("");
      setAgain("");
    } catch (error) {
      setFailure((error as Error).message);
    }
    if (runs) {
      setPhase("starting");
      await backend.start(project.id).catch((error) => setFailure((error as Error).message));
    }
    setPhase("");
    refresh();
  };

  return (
    <form onSubmit={save} className="card">
      <p>
        A backup is one encrypted file with the project’s database, users, files, settings and keys. You can restore it
        on this computer or another one.
      </p>
      <Field
        label="Passphrase"
        type="password"
        autoComplete="new-password"
        required
        minLength={12}
        value={passphrase}
        onChange={setPassphrase}
        hint="At least 12 characters. Keep it somewhere safe: without it, nobody can open the backup."
      />
      <Field
        label="Passphrase again"
        type="password"
        autoComplete="new-password"
        required
        value={again}
        onChange={setAgain}
      />
      {failure && (
        <Notice tone="bad" title={url ? "The project didn’t start again." : "The project wasn’t backed up."}>
          <Reason text={failure} project={project} />
        </Notice>
      )}
      {url && (
        <Notice tone="good" title="The backup is ready.">
          <p>
            <a href={url} download>
              Download the backup
            </a>{" "}
            within the next hour. After that, it’s removed from here.
          </p>
        </Notice>
      )}
      {phase && <Progress text={textOf(phase)} />}
      <footer>
        <Button className="primary" busy={!!phase}>
          Back up
        </Button>
        {runs && !phase && <span className="hint">The project stops meanwhile, and starts again afterwards.</span>}
      </footer>
    </form>
  );
}

export function Restore() {
  const [file, setFile] = useState<File | null>(null);
  const [over, setOver] = useState(false);
  const [name, setName] = useState("");
  const [passphrase, setPassphrase] = useState("");
  const [password, setPassword] = useState(newPassword);
  const [phase, setPhase] = useState("");
  const [sent, setSent] = useState<number>();
  const [failure, setFailure] = useState("");
  const input = useRef<HTMLInputElement>(null);

  const drop = (event: DragEvent) => {
    event.preventDefault();
    setOver(false);
    if (event.dataTransfer.files[0]) setFile(event.dataTransfer.files[0]);
  };
  const restore = async (event: FormEvent) => {
    event.preventDefault();
    if (!file) return setFailure("Choose the backup’s file first.");
    setFailure("");
    try {
      setPhase("Uploading the backup");
      const uploadId = await backend.backups!.upload(file, setSent);
      setSent(undefined);
      const { id } = await backend.backups!.restore({ uploadId, name, passphrase, databasePassword: password }, setPhase);
      await refresh();
      goOn(linkTo(id));
    } catch (error) {
      setSent(undefined);
      setPhase("");
      setFailure((error as Error).message);
    }
  };

  return (
    <>
      <Back />
      <Title>Restore a backup</Title>
      <form onSubmit={restore} onChange={() => setFailure("")}>
        <div className="card">
          <div
            className={"drop" + (over ? " over" : "")}
            onDragOver={(event) => {
              event.preventDefault();
              setOver(true);
            }}
            onDragLeave={() => setOver(false)}
            onDrop={drop}
          >
            <input
              ref={input}
              type="file"
              hidden
              aria-label="Backup file"
              onChange={(event) => setFile(event.target.files?.[0] ?? null)}
            />
            <button type="button" onClick={() => input.current!.click()}>
              Choose a file
            </button>{" "}
            {file ? (
              <span>
                <bdi>{file.name}</bdi>, {megabytes(file.size)}
              </span>
            ) : (
              "or drop it here"
            )}
          </div>
          <Field
            label="Passphrase of the backup"
            type="password"
            required
            minLength={12}
            value={passphrase}
            onChange={setPassphrase}
          />
          <Field label="Name of the new project" required dir="auto" maxLength={80} value={name} onChange={setName} />
          <PasswordField
            value={password}
            onChange={setPassword}
            required
            hint="The restored project gets a database password and keys of its own."
          />
          {failure && (
            <Notice tone="bad" title="The backup wasn’t restored.">
              <Reason text={failure} />
            </Notice>
          )}
          {phase && <Progress text={textOf(phase)} part={sent} />}
          <footer>
            <Button className="primary" busy={!!phase}>
              {phase ? "Restoring…" : "Restore"}
            </Button>
            {!phase && (
              <a className="button" href="#/">
                Cancel
              </a>
            )}
          </footer>
        </div>
      </form>
    </>
  );
}
