// What of a project moves to the hosted platform.
import type { FormEvent } from "react";
import * as api from "./hosted_api";
import { SignInChoice, toggled } from "./move_sign_in";
import { Button, Choice, Notice, Reason, Subtitle, Switch } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { Progress } from "../../shared/parts/state";
import { useAction, useLoaded } from "../../shared/parts/tasks";
import { isAbout } from "../../shared/parts/failures";

export const usual: api.Choice = {
  selection: {
    dataTables: null,
    bucketIds: null,
    keepSourceStopped: false,
    applicationData: true,
    users: true,
    buckets: true,
    files: true,
    authSettings: false,
    smtp: false,
    oauthProviders: [],
    functions: null,
    functionSecrets: null,
  },
  siteUrl: "",
  redirectUrls: [],
  credentials: {},
};

// What a move was reviewed with, but for the credentials, which nobody can read again.
export const choiceOf = ({ plan, authReview }: api.Move): api.Choice => ({
  ...usual,
  selection: plan.selection,
  siteUrl: authReview.siteUrl,
  redirectUrls: authReview.redirectUrls,
});

// -------------------------------------------------------------------------- All or some of a list

interface SomeProps {
  what: string;
  all: [id: string, title: string][];
  chosen: string[] | null; // all, whatever comes
  choose: (chosen: string[] | null) => void;
}

function Some({ what, all, chosen, choose }: SomeProps) {
  const known = all.filter(([id]) => !chosen || chosen.includes(id)).map(([id]) => id);
  const toggle = (id: string, on: boolean) => {
    const next = on ? [...known, id] : known.filter((one) => one !== id);
    choose(next.length === all.length ? null : next);
  };
  if (!all.length) return null;
  return (
    <details className="some">
      <summary>{chosen ? `${known.length} of ${all.length} ${what}` : `All ${what}`}</summary>
      <p>
        <button type="button" onClick={() => choose(null)}>
          All
        </button>{" "}
        <button type="button" onClick={() => choose([])}>
          None
        </button>
      </p>
      <div className="list">
        {all.map(([id, title]) => (
          <Switch key={id} label={title} checked={known.includes(id)} onChange={(on) => toggle(id, on)} />
        ))}
      </div>
    </details>
  );
}

interface NamesProps {
  title: string;
  all: string[];
  chosen: string[];
  choose: (chosen: string[]) => void;
}

const Names = ({ title, all, chosen, choose }: NamesProps) =>
  all.length > 0 && (
    <fieldset>
      <legend>{title}</legend>
      {all.map((name) => (
        <Switch
          key={name}
          label={name}
          checked={chosen.includes(name)}
          onChange={(on) => choose(toggled(chosen, name, on))}
        />
      ))}
    </fieldset>
  );

// ----------------------------------------------------------------------------------------- The form

const key = ({ schema, name }: api.Table) => JSON.stringify([schema, name]);
const tableOf = (key: string): api.Table => {
  const [schema, name] = JSON.parse(key);
  return { schema, name };
};

// What was chosen for an earlier move may be gone by now, and nobody could deselect it.
function withoutGone(choice: api.Choice, options: api.Options): api.Choice {
  const { dataTables, bucketIds, functions, functionSecrets } = choice.selection;
  const known = <T,>(chosen: T[] | null, all: T[], identity: (one: T) => string = String) => {
    const identities = all.map(identity);
    return chosen && chosen.filter((one) => identities.includes(identity(one)));
  };
  const selection = {
    ...choice.selection,
    dataTables: known(dataTables, options.tables, key),
    bucketIds: known(
      bucketIds,
      options.buckets.map(({ id }) => id),
    ),
    functions: known(functions, options.functions),
    functionSecrets: known(functionSecrets, options.functionSecretNames),
  };
  return { ...choice, selection };
}

interface ChoiceFormProps {
  project: Project;
  connections: api.HostedConnection[];
  connection: string;
  setConnection: (id: string) => void;
  choice: api.Choice;
  setChoice: (choice: api.Choice) => void;
  review: (choice: api.Choice, options: api.Options) => Promise<unknown>;
  addDestination: () => void;
  close?: () => void;
}

export function ChoiceForm(props: ChoiceFormProps) {
  const {
    project,
    connections,
    connection,
    setConnection,
    choice,
    setChoice,
    review,
    addDestination,
    close,
  } = props;
  const { value: options, failure: unknown, reload } = useLoaded(() => api.options(project.id), [project.id]);
  const { act, busy, failure } = useAction();
  const { selection } = choice;
  const select = (change: Partial<api.Selection>) =>
    setChoice({ ...choice, selection: { ...selection, ...change } });
  const isOn = (name: "applicationData" | "users" | "files" | "authSettings" | "keepSourceStopped") => ({
    checked: selection[name],
    onChange: (on: boolean) => select({ [name]: on }),
  });

  if (unknown)
    return (
      <Notice tone="bad" title="This project’s contents couldn’t be read.">
        <Reason text={unknown} project={project} />
        <button onClick={reload}>Try again</button>
      </Notice>
    );
  if (!options) return <Progress text="Looking at this project…" />;

  const submit = (event: FormEvent) => {
    event.preventDefault();
    void act(() => review(withoutGone(choice, options), options));
  };
  return (
    <form className="card" onSubmit={submit}>
      <Subtitle>What do you want to move?</Subtitle>
      <Choice
        label="Destination"
        value={connection}
        onChange={(id) => (id ? setConnection(id) : addDestination())}
        options={[
          ...connections.map(({ id, name, projectRef }): [string, string] => [id, `${name} (${projectRef})`]),
          ["", "Another project…"],
        ]}
      />
      <fieldset>
        <legend>Database</legend>
        <Switch
          label="Rows in the tables"
          hint="Without them, the tables arrive empty."
          {...isOn("applicationData")}
        />
        {selection.applicationData && (
          <Some
            what="tables"
            all={options.tables.map((table) => [key(table), `${table.schema}.${table.name}`])}
            chosen={selection.dataTables?.map(key) ?? null}
            choose={(chosen) => select({ dataTables: chosen?.map(tableOf) ?? null })}
          />
        )}
        <Switch label="Users" hint="With their passwords. They have to sign in again." {...isOn("users")} />
      </fieldset>
      <fieldset>
        <legend>Files</legend>
        <Switch
          label="Buckets"
          checked={selection.buckets}
          onChange={(buckets) => select({ buckets, files: buckets })}
        />
        {selection.buckets && (
          <>
            <Some
              what="buckets"
              all={options.buckets.map(({ id, name }) => [id, name])}
              chosen={selection.bucketIds}
              choose={(bucketIds) => select({ bucketIds })}
            />
            <Switch label="The files in them" {...isOn("files")} />
          </>
        )}
      </fieldset>
      <Names
        title="Edge functions"
        all={options.functions}
        chosen={selection.functions ?? options.functions}
        choose={(functions) => select({ functions })}
      />
      <Names
        title="Secrets of the edge functions"
        all={options.functionSecretNames}
        chosen={selection.functionSecrets ?? options.functionSecretNames}
        choose={(functionSecrets) => select({ functionSecrets })}
      />
      <fieldset>
        <legend>Sign-in settings</legend>
        <Switch
          label="Rules for email addresses"
          hint="How users have to confirm them."
          {...isOn("authSettings")}
        />
        <SignInChoice choice={choice} setChoice={setChoice} options={options} />
      </fieldset>
      <fieldset>
        <legend>This project</legend>
        <Switch
          label="Leave it stopped"
          hint="It stops while it is copied, and usually starts again. What changes in it after that isn’t moved."
          {...isOn("keepSourceStopped")}
        />
      </fieldset>
      {failure && (
        <Notice tone="bad" title="The move couldn’t be reviewed.">
          <Reason text={failure} project={project} />
          {isAbout(failure, "databaseAddress") && (
            <button type="button" onClick={addDestination}>
              Enter its password again
            </button>
          )}
        </Notice>
      )}
      {busy && <Progress text="Comparing both projects…" />}
      <footer>
        <Button className="primary" busy={busy}>
          Review
        </Button>
        {close && !busy && (
          <button type="button" onClick={close}>
            Cancel
          </button>
        )}
        {!busy && <span className="hint">Nothing is moved yet.</span>}
      </footer>
    </form>
  );
}
