// Projects leave in one encrypted file, and come back as new ones.
import { useEffect, useRef, useState, type DragEvent, type FormEvent } from "react";
import { useHistory } from "./history";
import { PasswordField, newPassword } from "./new_project";
import { Back, Button, Field, Notice, Reason, Title, dateOf, download } from "../../shared/parts/parts";
import type { Operation, Project } from "../../shared/backend/records";
import { isAbout } from "../../shared/parts/failures";
import { goOn, linkTo } from "../../shared/backend/route";
import { Progress } from "../../shared/parts/state";
import { act, backend, refresh, show } from "../../shared/backend/store";

const doing: Record<string, string> = {
  waiting_for_project: "Waiting until nothing else is under way",
  encrypting: "Writing and encrypting the backup",
  validating_archive: "Checking and unpacking the backup",
  verifying_services: "Starting the project to see that everything works",
  finishing_restore: "Stopping it again",
  stopping: "Stopping the project",
  starting: "Starting the project again",
};

const time = new Intl.DateTimeFormat(undefined, { timeStyle: "short" });

// The application keeps a backup for an hour.
const endOf = ({ updatedAt }: Operation) => dateOf(updatedAt + 3600);

const textOf = (phase: string) => (doing[phase] ?? phase) + "…";

const megabytes = (size: number) =>
  size < 1e6 ? "less than 1 MB" : Math.round(size / 1e6).toLocaleString("en") + " MB";

// The newest one that can still be downloaded, and one that is being made, even if this page was left meanwhile.
function useBackups(project: Project) {
  const { value, loading, reload } = useHistory(project, "export");
  const all = value ?? [];
  const current = all.find(({ status }) => status === "pending" || status === "running");
  const ready = all.find(({ downloadAvailable }) => downloadAvailable);
  useEffect(() => {
    const timer = loading ? 0 : setTimeout(reload, current ? 1000 : 3000); // one may begin elsewhere
    return () => clearTimeout(timer);
  }, [current, loading, reload]);
  return { current, ready, reload };
}

// "Cinema 2027-01-02.kivo-backup.age"
const ending = ".kivo-backup.age";
function namedAfter({ name }: Project, url: string, seconds: number) {
  const at = dateOf(seconds);
  const day = [at.getFullYear(), at.getMonth() + 1, at.getDate()].map((part) =>
    String(part).padStart(2, "0"),
  );
  const fitting = name.replace(/[\p{Cc}/\\:*?"<>|]/gu, "-"); // for every system
  return `${url}?${new URLSearchParams({ name: `${fitting} ${day.join("-")}${ending}` })}`;
}
const nameIn = (file: string) => /^(.+?) \d{4}-\d\d-\d\d\.kivo-backup\b.*\.age$/.exec(file)?.[1];

const downloaded = new Set<string>(); // by this page itself

function Ready({ project, backup }: { project: Project; backup: Operation }) {
  const { downloadUrl } = backup.result as { downloadUrl: string };
  const link = (
    <a href={namedAfter(project, downloadUrl, backup.createdAt)} download>
      Download the backup
    </a>
  );
  return (
    <Notice tone="good" title={`The backup of ${time.format(dateOf(backup.createdAt))} is ready.`}>
      {downloaded.has(downloadUrl) ? (
        <p>It should be among your downloads now. If it isn’t there: {link}.</p>
      ) : (
        <p>{link} and keep the file.</p>
      )}
      <p>It stays here until {time.format(endOf(backup))}, or until Kivo Desktop quits.</p>
    </Notice>
  );
}

export function Backup({ project, canMove }: { project: Project; canMove?: boolean }) {
  const [passphrase, setPassphrase] = useState("");
  const [again, setAgain] = useState("");
  const [step, setStep] = useState("");
  const [failure, setFailure] = useState("");
  const { current, ready, reload } = useBackups(project);
  const phase = step || (current && (doing[current.phase] ? current.phase : "encrypting"));

  const save = async (event: FormEvent) => {
    event.preventDefault();
    setFailure("");
    if (again !== passphrase) return setFailure("The two passphrases are different.");
    try {
      setStep("waiting_for_project");
      setTimeout(refresh, 50); // the project stops
      const { downloadUrl } = await backend.backups!.save(project.id, passphrase, setStep);
      download(namedAfter(project, downloadUrl, Date.now() / 1000));
      downloaded.add(downloadUrl);
      setPassphrase("");
      setAgain("");
    } catch (error) {
      setFailure((error as Error).message);
    }
    await refresh();
    reload();
    setStep("");
  };

  return (
    <form onSubmit={save} className="card">
      <p>
        A backup is one encrypted file with the project’s database, users, files, functions and settings. You
        can <a href="#/restore">restore it</a> as a new project, on this computer or another one.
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
        <Notice tone="bad" title="The project wasn’t backed up.">
          <Reason text={failure} project={project} />
        </Notice>
      )}
      {ready && !phase && <Ready project={project} backup={ready} />}
      {phase && <Progress text={textOf(phase)} />}
      <footer>
        <Button className="primary" busy={!!phase}>
          Back up
        </Button>
        {project.state === "running" && (
          <span className="hint">The project stops during the backup, then starts again.</span>
        )}
      </footer>
      {canMove === false && (
        <p className="hint">
          To move the project to Voveraze, <a href="#/application">set that up</a> first.
        </p>
      )}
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
  const uploaded = useRef<{ file: File; id: string }>(undefined); // stays for another try

  const take = (chosen?: File) => {
    if (file && name === nameIn(file.name)) setName(""); // it was the other file's
    setFile(chosen ?? null);
    const suggested = chosen && nameIn(chosen.name);
    if (suggested) setName((name) => name || suggested);
  };
  const drop = (event: DragEvent) => {
    event.preventDefault();
    setOver(false);
    if (event.dataTransfer.files[0]) take(event.dataTransfer.files[0]);
  };
  const restore = async (event: FormEvent) => {
    event.preventDefault();
    if (!file) return setFailure("Choose the backup’s file first.");
    setFailure("");
    try {
      if (uploaded.current?.file !== file) {
        setPhase("Uploading the backup");
        uploaded.current = { file, id: await backend.backups!.upload(file, setSent) };
        setSent(undefined);
      }
      setPhase("waiting_for_project");
      const restored = await backend.backups!.restore(
        { uploadId: uploaded.current.id, name, passphrase, databasePassword: password },
        setPhase,
      );
      await refresh();
      if (input.current) goOn(linkTo(restored.id)); // else the user is elsewhere
      void act(restored, backend.start); // as a new project does
    } catch (error) {
      const { message: failure } = error as Error;
      if (isAbout(failure, "uploadGone")) uploaded.current = undefined;
      if (!input.current) show({ failure });
      setSent(undefined);
      setPhase("");
      setFailure(failure);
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
              onChange={(event) => take(event.target.files?.[0])}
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
          <Field
            label="Name of the new project"
            required
            dir="auto"
            maxLength={80}
            value={name}
            onChange={setName}
          />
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
