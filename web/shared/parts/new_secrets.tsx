// For a project whose data are here, while its password and keys are lost.
import { useState, type FormEvent } from "react";
import { PasswordField, newPassword } from "../../admin/projects/new_project";
import { Dialog } from "./parts";
import type { Project } from "../backend/records";
import { act, backend } from "../backend/store";

export function NewSecrets({ project }: { project: Project }) {
  const [open, setOpen] = useState(false);
  const [databasePassword, type] = useState(newPassword);
  const close = () => setOpen(false);
  const replace = (event: FormEvent) => {
    event.preventDefault();
    close();
    act(project, async (id) => {
      const { configurationRevision: expectedRevision } = project;
      await backend.update(id, { expectedRevision, databasePassword, replaceLostSecrets: true });
      await backend.start(id);
    });
  };
  return (
    <>
      <button onClick={() => setOpen(true)}>New password and keys…</button>
      {open && (
        <Dialog title="New password and keys" onClose={close}>
          <form onSubmit={replace}>
            <p>
              The project keeps its data, and starts. Programs that use it then need its new keys, which you
              find under Connect.
            </p>
            <p>
              Enter again what the old keys guarded: the secrets of edge functions and of sign-in providers,
              and the mail server’s password.
            </p>
            <PasswordField value={databasePassword} onChange={type} required />
            <footer>
              <button className="primary">Replace and start</button>
              <button type="button" onClick={close}>
                Cancel
              </button>
            </footer>
          </form>
        </Dialog>
      )}
    </>
  );
}
