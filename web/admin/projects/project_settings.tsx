import { useEffect, useState, type FormEvent } from "react";
import { needsRestart, realEdits, refusedIn, settingsOf, updateOf, withoutEdits, type Bind } from "./edits";
import { PasswordField } from "./new_project";
import { BottomBar, Button, Field, Notice, Reason, Section, Switch } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { goOn, linkTo } from "../../shared/backend/route";
import { SignInSettings } from "./sign_in_settings";
import {
  backend,
  changeDraft,
  draftOf,
  isBusy,
  refresh,
  useView,
  type Value,
} from "../../shared/backend/store";
import { isAbout } from "../../shared/parts/failures";
import { useLatest } from "../../shared/parts/tasks";

// Begins at the setting named `field`.
export function ProjectSettings({ project, field }: { project: Project; field?: string }) {
  useView();
  useEffect(() => {
    if (field) document.getElementsByName(field)[0]?.focus();
  }, [field]);
  const { typed, revision, saving, saved, failure } = draftOf(project);
  const settings = settingsOf(project);
  const edits = realEdits(typed, settings);
  const changed = Object.keys(edits).length > 0;
  const conflict = changed && !saving && revision < project.configurationRevision;
  const refused = failure ? refusedIn(edits, failure) : [];
  const [titles, setTitles] = useState(""); // of the fields that are refused
  const lead = useLatest(() => {
    const fields = refused.flatMap((name) => [...document.getElementsByName(name)]) as HTMLInputElement[];
    fields[0]?.focus();
    setTitles(fields.map(({ labels }) => `“${labels?.[0]?.textContent}”`).join(" and "));
  });
  useEffect(lead, [lead, failure]);

  const set = (name: string, value: Value) => {
    changeDraft(project, {
      typed: { ...edits, [name]: value },
      revision: changed ? revision : Math.max(revision, project.configurationRevision),
    });
  };
  const bind: Bind = {
    text: (name) => ({
      name,
      value: String(typed[name] ?? settings[name] ?? ""),
      onChange: (value) => set(name, value),
      "aria-invalid": refused.includes(name),
    }),
    truth: (name) => ({
      name,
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
      const shown = isAbout(message, "otherTab"); // by the new settings themselves
      changeDraft(project, { saving: false, failure: shown ? undefined : message });
    }
  };

  return (
    <form onSubmit={save}>
      <Section title="Project">
        <Field label="Name" required dir="auto" maxLength={80} {...bind.text("name")} />
        <Switch label="Start with Kivo Desktop" {...bind.truth("autoStart")} />
      </Section>
      <Section title="API" hint="Which web pages can call it, and its public address.">
        <Field
          lines
          label="Allowed origins"
          hint="Web pages from these origins can call the API. One per line."
          {...bind.text("allowedOrigins")}
        />
        <Field
          label="Public URL"
          type="url"
          placeholder="https://api.example.com"
          hint={
            "Only if you make the project reachable from outside, through a proxy of your own. " +
            `It has to send these headers: Host: ${new URL(project.localApiUrl).host}, and in X-Forwarded-For ` +
            "the address of who asks, as limits go by that."
          }
          {...bind.text("publicApiUrl")}
        />
      </Section>
      <Section title="Database">
        <PasswordField
          {...bind.text("databasePassword")}
          label="New database password"
          placeholder="Unchanged"
          hint="Update the programs that use the old one."
        />
      </Section>
      <Section title="Files" hint="What programs can do with the project’s files.">
        <Field
          label="Largest file, in MB"
          type="number"
          required
          max={128}
          step="any"
          {...bind.text("storage.largest")}
        />
        <Switch
          label="Resized images"
          hint="Programs can ask for pictures in other sizes."
          {...bind.truth("storage.images")}
        />
        <Switch
          label="Access by S3"
          hint="Its address and keys then stand under Connect."
          {...bind.truth("storage.s3")}
        />
      </Section>
      <SignInSettings bind={bind} project={project} />
      <Section title="Delete" hint="Removes the project with its database and files.">
        <button type="button" className="danger" onClick={() => goOn(linkTo(project.id, "delete"))}>
          Delete project…
        </button>
      </Section>

      {(changed || saving || failure || saved) && (
        <BottomBar>
          {conflict && (
            <Notice title="These settings have been changed elsewhere.">
              <p>
                This page shows the new settings, with your unsaved changes on top. Check them before you
                save.
              </p>
              <button
                type="button"
                onClick={() => changeDraft(project, { revision: project.configurationRevision })}
              >
                Keep my changes
              </button>
            </Notice>
          )}
          {failure && (
            <Notice
              tone="bad"
              title={titles ? `Your changes weren’t saved. Check ${titles}.` : "Your changes weren’t saved."}
              onClose={() => changeDraft(project, {})}
            >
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
                {needsRestart(edits, project) &&
                  (project.state === "running"
                    ? "Saving restarts the project."
                    : "Saving starts the project briefly.")}
              </p>
              <button type="button" disabled={saving} onClick={() => changeDraft(project, { typed: {} })}>
                Discard
              </button>
              <Button className="primary" busy={saving || conflict || isBusy(project)}>
                {saving ? "Saving…" : "Save"}
              </Button>
            </div>
          )}
        </BottomBar>
      )}
    </form>
  );
}
