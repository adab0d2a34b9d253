import { useEffect, useState, type FormEvent } from "react";
import { Back, Button, Copy, Field, Icon, Notice, Reason, Switch, Title } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { goOn, linkTo } from "../../shared/backend/route";
import { backend, refresh } from "../../shared/backend/store";

// 24 letters and digits: about 140 bits, and nothing that an address or a shell would change.
export function newPassword() {
  const letters = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789";
  const bytes = crypto.getRandomValues(new Uint32Array(24));
  return Array.from(bytes, (byte) => letters[byte % letters.length]).join("");
}

export function PasswordField({
  value,
  onChange,
  ...more
}: { value: string; onChange: (value: string) => void } & Record<string, unknown>) {
  const [visible, setVisible] = useState(false);
  return (
    <Field
      label="Database password"
      type={visible ? "text" : "password"}
      autoComplete="new-password"
      minLength={12}
      value={value}
      onChange={onChange}
      {...more}
    >
      <button
        type="button"
        className="quiet"
        aria-label={visible ? "Hide password" : "Show password"}
        onClick={() => setVisible(!visible)}
      >
        <Icon name={visible ? "hidden" : "eye"} />
      </button>
      {value && <Copy what="password" text={() => value} />}
    </Field>
  );
}

export function NewProject({ projects }: { projects: Project[] }) {
  const [name, setName] = useState("");
  const [password, setPassword] = useState(newPassword);
  const [autoStart, setAutoStart] = useState(false);
  const [failure, setFailure] = useState("");
  const [busy, setBusy] = useState(false);
  const [before, setBefore] = useState<Project[] | null>(null); // what was there when it began

  // The new project's own page shows how it goes on.
  const created =
    before &&
    projects.find(({ id, name: its }) => its === name.trim() && !before.some((old) => old.id === id));
  useEffect(() => {
    if (created) goOn(linkTo(created.id));
  }, [created]);

  const create = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    setFailure("");
    setBefore(projects);
    setTimeout(refresh, 50);
    try {
      const { id } = await backend.create({ name, databasePassword: password, autoStart, start: true });
      await refresh();
      if (location.hash === "#/new") goOn(linkTo(id));
    } catch (error) {
      await refresh(); // a project that was created and didn't start tells so itself
      setFailure((error as Error).message);
      setBusy(false);
    }
  };

  return (
    <>
      <Back />
      <Title>New project</Title>
      <form onSubmit={create} onChange={() => setFailure("")}>
        <div className="card">
          <Field
            label="Name"
            required
            dir="auto"
            maxLength={80}
            value={name}
            onChange={setName}
            autoFocus
            placeholder="My shop"
          />
          <PasswordField
            value={password}
            onChange={setPassword}
            required
            hint="Generated for you, or choose your own. You can look it up later under Connect."
          />
          <Switch label="Start with Kivo Desktop" checked={autoStart} onChange={setAutoStart} />
          {failure && (
            <Notice tone="bad" title="The project wasn’t created.">
              <Reason text={failure} />
            </Notice>
          )}
          <footer>
            <Button className="primary" busy={busy}>
              {busy ? "Creating…" : "Create project"}
            </Button>
            {!busy && (
              <a className="button" href="#/">
                Cancel
              </a>
            )}
          </footer>
          {backend.backups && !busy && (
            <p className="hint">
              Or <a href="#/restore">restore a project from a backup</a>.
            </p>
          )}
        </div>
      </form>
    </>
  );
}
