import type { FormEvent } from "react";
import { needsRestart, realEdits, settingsOf, updateOf, withoutEdits, type Value } from "./edits";
import { PasswordField } from "./new_project";
import { Button, Copy, Field, Notice, Reason, Section, Switch } from "./parts";
import type { Project } from "./records";
import { goOn, linkTo } from "./route";
import { backend, changeDraft, draftOf, isBusy, refresh, useView } from "./store";

const providers: Record<string, string> = {
  apple: "Apple",
  azure: "Azure",
  bitbucket: "Bitbucket",
  discord: "Discord",
  facebook: "Facebook",
  figma: "Figma",
  fly: "Fly.io",
  github: "GitHub",
  gitlab: "GitLab",
  google: "Google",
  kakao: "Kakao",
  keycloak: "Keycloak",
  linkedin_oidc: "LinkedIn",
  notion: "Notion",
  slack_oidc: "Slack",
  spotify: "Spotify",
  twitch: "Twitch",
  twitter: "Twitter",
  workos: "WorkOS",
  x: "X",
  zoom: "Zoom",
};
const withOwnUrl = ["azure", "gitlab", "keycloak"];

// Gives a form's part the setting of that name.
type Bind = {
  text: (name: string) => { value: string; onChange: (value: string) => void };
  truth: (name: string) => { checked: boolean; onChange: (checked: boolean) => void };
  touched: (group: string) => boolean;
};

// Secrets are replaced or forgotten, never shown.
function SecretField({
  bind,
  label,
  name,
  forget,
  stored,
}: {
  bind: Bind;
  label: string;
  name: string;
  forget: string;
  stored: boolean;
}) {
  return (
    <>
      <Field
        label={label}
        type="password"
        autoComplete="new-password"
        placeholder={stored ? "Stored; type to replace it" : ""}
        disabled={bind.truth(forget).checked}
        {...bind.text(name)}
      />
      {stored && !bind.text(name).value && (
        <Switch label={`Forget the stored ${label.toLowerCase()}`} {...bind.truth(forget)} />
      )}
    </>
  );
}

const Mail = ({ bind, project }: { bind: Bind; project: Project }) => (
  <Section title="Mail" hint="Sent by the project’s sign-in: confirmations, invitations, new passwords.">
    <Switch label="New users confirm their address" {...bind.truth("confirmEmail")} />
    <Switch
      label="A change of address is confirmed twice"
      hint="At the old address and at the new one."
      {...bind.truth("secureEmailChange")}
    />
    <Switch label="Send through a mail server" {...bind.truth("smtp.enabled")} />
    {(bind.truth("smtp.enabled").checked || project.auth.smtp.hasPassword) && (
      <>
        <div className="pair">
          <Field label="Server" placeholder="smtp.example.com" {...bind.text("smtp.host")} />
          <Field label="Port" inputMode="numeric" pattern="[0-9]+" {...bind.text("smtp.port")} />
        </div>
        <Field label="User" {...bind.text("smtp.username")} />
        <SecretField
          bind={bind}
          label="Mail password"
          name="smtp.password"
          forget="smtp.clearPassword"
          stored={project.auth.smtp.hasPassword}
        />
        <Field label="Sender’s address" type="email" {...bind.text("smtp.senderEmail")} />
        <Field label="Sender’s name" {...bind.text("smtp.senderName")} />
      </>
    )}
  </Section>
);

function Providers({ bind, project }: { bind: Bind; project: Project }) {
  const isShown = (name: string) => name in project.auth.providers || bind.touched(name);
  const names = Object.keys(providers);
  const address = project.apiUrl + "/auth/v1/callback";
  return (
    <Section title="Sign-in with others" hint="Users sign in with an account that they have there.">
      {names.some(isShown) && (
        <div className="providers">
          {names.filter(isShown).map((name) => (
            <details key={name} open={bind.touched(name)}>
              <summary>
                {providers[name]}
                {bind.truth(name + ".enabled").checked && <span className="state running">On</span>}
              </summary>
              <Switch label={`Sign-in with ${providers[name]}`} {...bind.truth(name + ".enabled")} />
              <Field label="Client ID" {...bind.text(name + ".clientId")} />
              <SecretField
                bind={bind}
                label="Client secret"
                name={name + ".secret"}
                forget={name + ".clearSecret"}
                stored={project.auth.providers[name]?.hasSecret ?? false}
              />
              {withOwnUrl.includes(name) && (
                <Field
                  label={name === "keycloak" ? "Address of the realm" : "Own address, if any"}
                  type="url"
                  {...bind.text(name + ".url")}
                />
              )}
              <div>
                <p className="hint">{providers[name]} returns users to:</p>
                <p className="value">
                  <code>{address}</code>
                  <Copy what="return address" text={() => address} />
                </p>
              </div>
            </details>
          ))}
        </div>
      )}
      <select
        aria-label="Add a provider"
        value=""
        onChange={(event) => bind.truth(event.target.value + ".enabled").onChange(true)}
      >
        <option value="">Add a provider…</option>
        {names
          .filter((name) => !isShown(name))
          .map((name) => (
            <option key={name} value={name}>
              {providers[name]}
            </option>
          ))}
      </select>
    </Section>
  );
}

export function ProjectSettings({ project }: { project: Project }) {
  useView();
  const { typed, revision, saving, saved, failure } = draftOf(project);
  const settings = settingsOf(project);
  const edits = realEdits(typed, settings);
  const changed = Object.keys(edits).length > 0;
  const conflict = changed && !saving && revision < project.configurationRevision;

  const set = (name: string, value: Value) => {
    changeDraft(project, {
      typed: { ...edits, [name]: value },
      revision: changed ? revision : Math.max(revision, project.configurationRevision),
    });
  };
  const bind: Bind = {
    text: (name) => ({
      value: String(typed[name] ?? settings[name] ?? ""),
      onChange: (value) => set(name, value),
    }),
    truth: (name) => ({
      checked: Boolean(typed[name] ?? settings[name]),
      onChange: (checked) => set(name, checked),
    }),
    touched: (group) => Object.keys(typed).some((name) => name.startsWith(group + ".")),
  };

  const save = async (event: FormEvent) => {
    event.preventDefault();
    changeDraft(project, { saving: true });
    setTimeout(refresh, 50);
    try {
      const { configurationRevision } = await backend.update(project.id, updateOf(edits, project, revision));
      await refresh();
      changeDraft(project, {
        typed: withoutEdits(draftOf(project).typed, edits), // what was typed meanwhile stays
        revision: configurationRevision,
        saving: false,
        saved: true,
      });
    } catch (error) {
      await refresh();
      const { message } = error as Error;
      const shown = message.startsWith("Settings changed in another tab"); // by the new settings themselves
      changeDraft(project, { saving: false, failure: shown ? undefined : message });
    }
  };

  return (
    <form onSubmit={save}>
      <Section title="Project">
        <Field label="Name" required dir="auto" maxLength={80} {...bind.text("name")} />
        <Switch label="Start with Kivo Desktop" {...bind.truth("autoStart")} />
      </Section>
      <Section title="Web addresses" hint="Where your own pages run, and how the project is known outside.">
        <Field
          label="Site"
          type="url"
          required
          hint="Where users return to after signing in."
          {...bind.text("siteUrl")}
        />
        <Field
          lines
          label="Other return addresses"
          hint="One a line, exactly as your program gives them."
          {...bind.text("redirectUrls")}
        />
        <Field
          lines
          label="Allowed origins"
          hint="Pages from these may use the API in a browser. One a line."
          {...bind.text("allowedOrigins")}
        />
        <Field
          label="Public address of the API"
          type="url"
          placeholder="https://api.example.com"
          hint="Only if a proxy of yours makes the project reachable from outside."
          {...bind.text("publicApiUrl")}
        />
      </Section>
      <Section title="Database">
        <PasswordField
          {...bind.text("databasePassword")}
          label="New database password"
          placeholder="Unchanged"
          hint="Programs that use the old one have to learn it."
        />
      </Section>
      <Mail bind={bind} project={project} />
      <Providers bind={bind} project={project} />
      <Section title="Delete" hint="Takes the database and all files of the project.">
        <button type="button" className="danger" onClick={() => goOn(linkTo(project.id, "delete"))}>
          Delete project…
        </button>
      </Section>

      {(changed || saving || failure || saved) && (
        <footer className="save">
          {conflict && (
            <Notice title="These settings were changed elsewhere meanwhile.">
              <p>You see the new ones now, with what you typed on top. Have a look, then go on.</p>
              <button
                type="button"
                onClick={() => changeDraft(project, { revision: project.configurationRevision })}
              >
                Keep what I typed
              </button>
            </Notice>
          )}
          {failure && (
            <Notice tone="bad" title="Nothing was saved." onClose={() => changeDraft(project, {})}>
              <Reason text={failure} project={project} />
            </Notice>
          )}
          {saved && (
            <Notice tone="good" onClose={() => changeDraft(project, {})}>
              <p>Saved.</p>
            </Notice>
          )}
          {(changed || saving) && (
            <div className="actions">
              <p className="hint">
                {needsRestart(edits) &&
                  (project.state === "running"
                    ? "Saving restarts the project."
                    : "Saving starts the project for a moment.")}
              </p>
              <button type="button" disabled={saving} onClick={() => changeDraft(project, { typed: {} })}>
                Discard
              </button>
              <Button className="primary" busy={saving || conflict || isBusy(project)}>
                {saving ? "Saving…" : "Save"}
              </Button>
            </div>
          )}
        </footer>
      )}
    </form>
  );
}
