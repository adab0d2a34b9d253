// Where a project moves to: a new project on the hosted platform, or one that is there already.
import { useState, type FormEvent, type ReactNode } from "react";
import { Failed, SignIn, nameOf, platform, useAccounts } from "./hosted_accounts";
import * as api from "./hosted_api";
import { NewHosted } from "./new_hosted";
import { Button, Choice, Field, Notice, Reason, Subtitle } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { Progress } from "../../shared/parts/state";
import { useAction } from "../../shared/parts/tasks";

type Connected = (connection: api.HostedConnection) => void;

interface RequestProps {
  title: string; // of its button
  refusal: string; // what a failure means
  action: () => Promise<unknown>;
  children?: ReactNode;
}

// A form that stays until the application has done what it asks for.
function Request({ title, refusal, action, children }: RequestProps) {
  const { act, busy, failure } = useAction();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void act(action);
  };
  return (
    <form onSubmit={submit}>
      {children}
      {failure && (
        <Notice tone="bad" title={refusal}>
          <Reason text={failure} />
        </Notice>
      )}
      <footer>
        <Button className="primary" busy={busy}>
          {title}
          {busy && "…"}
        </Button>
      </footer>
    </form>
  );
}

// ------------------------------------------------------------------- Among what an account can see

// Why one can't be chosen. Others, too, are of no use unless they run.
const states: Record<string, string> = {
  COMING_UP: "still starting",
  INACTIVE: "paused",
  PAUSED: "paused",
  RESTORING: "being restored",
};
const stateOf = ({ status }: api.HostedProject) =>
  !status || status === "ACTIVE_HEALTHY" ? "" : (states[status] ?? "not running");

// With its organization, where there are several.
function titleOf(project: api.HostedProject, organizations: api.Reach["organizations"]) {
  const organization = organizations.find(({ slug }) => slug === project.organizationSlug);
  const place =
    organizations.length > 1 && organization ? ` in ${organization.name ?? organization.slug}` : "";
  const state = stateOf(project);
  return (project.name ?? project.projectRef) + place + (state && ` (${state})`);
}

interface ChooseProps {
  owner: Project;
  access: api.Access;
  reach: api.Reach;
  onConnected: Connected;
}

function ChooseProject({ owner, access, reach, onConnected }: ChooseProps) {
  const [chosen, choose] = useState("");
  const [password, setPassword] = useState("");
  return (
    <>
      {reach.projects.length > 0 && (
        <Choice
          label="Project"
          value={chosen}
          onChange={choose}
          options={[
            ["", "Create a new one"],
            ...reach.projects.map((project): [string, string, boolean] => [
              project.projectRef,
              titleOf(project, reach.organizations),
              !!stateOf(project),
            ]),
          ]}
        />
      )}
      {chosen ? (
        <Request
          title="Connect"
          refusal="The project wasn’t connected."
          action={async () => onConnected(await api.connectByPassword(access, chosen, password))}
        >
          <Field
            label="Database password"
            type="password"
            required
            value={password}
            onChange={setPassword}
            hint={`Of that project. If nobody knows it, set a new one on ${platform}.`}
          />
        </Request>
      ) : (
        <NewHosted owner={owner} access={access} organizations={reach.organizations} />
      )}
    </>
  );
}

// -------------------------------------------------------------------------------- Ways to reach it

interface WayProps {
  project: Project;
  onConnected: Connected;
}

function ByAccount({ project, onConnected }: WayProps) {
  const known = useAccounts();
  const [chosen, choose] = useState("");
  const { accounts, waiting, failure } = known;
  const account = accounts?.find(({ id }) => id === chosen) ?? accounts?.[0];
  if (!accounts && !failure) return null;
  if (!account || waiting || failure)
    return (
      <>
        {!waiting && (
          <p>Sign in to {platform} to create a project there, or to choose one that is still empty.</p>
        )}
        <SignIn known={known} />
      </>
    );
  return (
    <>
      {accounts!.length > 1 && (
        <Choice
          label="Account"
          value={account.id}
          onChange={choose}
          options={accounts!.map((one) => [one.id, nameOf(one)])}
        />
      )}
      {account.failure && <Failed account={account} known={known} />}
      {!account.failure && !account.reach && <Progress text={`Asking ${platform} for your projects…`} />}
      {!account.failure && account.reach && (
        <ChooseProject
          key={account.id}
          owner={project}
          access={{ oauthAccountId: account.id }}
          reach={account.reach}
          onConnected={onConnected}
        />
      )}
    </>
  );
}

function TokenForm({ title, use }: { title: string; use: (access: api.Access) => Promise<unknown> }) {
  const [accessToken, setAccessToken] = useState("");
  return (
    <Request title={title} refusal="The token wasn’t accepted." action={() => use({ accessToken })}>
      <Field
        label="Access token"
        type="password"
        required
        value={accessToken}
        onChange={setAccessToken}
        hint={`You can create one in your account’s settings on ${platform}.`}
      />
    </Request>
  );
}

function ByToken({ project, onConnected }: WayProps) {
  const [found, setFound] = useState<{ access: api.Access; reach: api.Reach } | null>(null);
  if (found) return <ChooseProject owner={project} {...found} onConnected={onConnected} />;
  return (
    <TokenForm title="Next" use={async (access) => setFound({ access, reach: await api.discover(access) })} />
  );
}

function ByUrl({ onConnected }: WayProps) {
  const [projectRef, setProjectRef] = useState("");
  const [accessToken, setAccessToken] = useState("");
  const [databaseUrl, setDatabaseUrl] = useState("");
  return (
    <Request
      title="Connect"
      refusal="The project wasn’t connected."
      action={async () => onConnected(await api.connect({ accessToken }, projectRef, databaseUrl))}
    >
      <Field
        label="Project reference"
        required
        pattern="[a-z0-9]{20}"
        title="20 lowercase letters and digits"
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
    </Request>
  );
}

const ways = [
  [`Sign in to ${platform}`, ByAccount],
  ["Use an access token", ByToken],
  ["Enter a database URL", ByUrl],
] as const;

export function Destination({ close, ...props }: WayProps & { close?: () => void }) {
  const [chosen, choose] = useState(0);
  const Way = ways[chosen]![1];
  return (
    <section className="card">
      <Subtitle>Where to?</Subtitle>
      <p>A move copies this project to {platform}. The original stays here, unchanged.</p>
      <Way {...props} />
      <p className="ways">
        {ways.map(
          ([title], way) =>
            way !== chosen && (
              <button key={title} className="link" onClick={() => choose(way)}>
                {title}
              </button>
            ),
        )}
        {close && (
          <button className="link" onClick={close}>
            Cancel
          </button>
        )}
      </p>
    </section>
  );
}

// For a project that is connected, but whose account or token no longer works.
export function RenewAccess({ projectRef, onConnected }: { projectRef: string; onConnected: Connected }) {
  const known = useAccounts();
  const { accounts, waiting, failure } = known;
  const working =
    accounts?.filter(({ reach }) => reach?.projects.some((one) => one.projectRef === projectRef)) ?? [];
  const renew = async (access: api.Access) => onConnected(await api.connect(access, projectRef));
  return (
    <section className="card">
      <h2>Access to the hosted project</h2>
      {working.map((account) => (
        <Request
          key={account.id}
          title={`Use ${nameOf(account)}`}
          refusal="The project couldn’t be reached."
          action={() => renew({ oauthAccountId: account.id })}
        />
      ))}
      {(!working.length || waiting || failure) && <SignIn known={known} />}
      <details>
        <summary>Use an access token</summary>
        <TokenForm title="Use this token" use={renew} />
      </details>
    </section>
  );
}
