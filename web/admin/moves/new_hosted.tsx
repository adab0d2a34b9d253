// A new project on the hosted platform: what it needs, and how it comes to be.
import { useState, type FormEvent } from "react";
import { create, tell } from "./creation";
import { platform } from "./hosted_accounts";
import * as api from "./hosted_api";
import { PasswordField, newPassword } from "../projects/new_project";
import { Choice, Copy, Failure, Field, Notice, Reason, Subtitle, Switch } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { Progress } from "../../shared/parts/state";
import { useLoaded } from "../../shared/parts/tasks";
import { useView } from "../../shared/backend/store";

interface NewHostedProps {
  owner: Project; // which is to move there
  access: api.Access;
  organizations: api.Reach["organizations"];
}

export function NewHosted({ owner, access, organizations }: NewHostedProps) {
  const [name, setName] = useState(owner.name);
  const [organization, setOrganization] = useState(organizations[0]?.slug ?? "");
  const [chosen, setRegion] = useState("");
  const [password, setPassword] = useState(newPassword);
  const [smallest, setSmallest] = useState(false);
  const [informed, setInformed] = useState(false);
  const regions = useLoaded(
    async () => (organization ? await api.regions(access, organization) : []),
    [organization],
  );
  const open = regions.loading || regions.failure ? [] : regions.value!; // not those of another organization
  const region = open.some(({ code }) => code === chosen) ? chosen : "";
  const first = regions.loading ? "Loading…" : "Choose the nearest one";

  if (!organization)
    return (
      <p>
        New projects belong to an organization, and this account has none. Create one on {platform}, then come
        back.
      </p>
    );
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void create(owner.id, access, {
      name,
      organizationSlug: organization,
      region,
      databasePassword: password,
      freeInstanceOnly: smallest,
      acknowledgeBilling: informed,
    });
  };
  return (
    <form onSubmit={submit}>
      <Subtitle level="h3">A new project on {platform}</Subtitle>
      <Field label="Name" required dir="auto" maxLength={80} value={name} onChange={setName} />
      <Choice
        label="Organization"
        value={organization}
        onChange={setOrganization}
        options={organizations.map(({ slug, name }) => [slug, name ?? slug])}
      />
      <Choice
        label="Region"
        required
        value={region}
        onChange={setRegion}
        options={[
          ["", first],
          ...open.map(({ code, name }): [string, string] => [code, name ? `${name} (${code})` : code]),
        ]}
      />
      {regions.failure && !regions.loading && (
        <Notice tone="bad" title="The regions couldn’t be loaded.">
          <Reason text={regions.failure} />
          <button type="button" onClick={regions.reload}>
            Try again
          </button>
        </Notice>
      )}
      <PasswordField
        value={password}
        onChange={setPassword}
        required
        minLength={16}
        maxLength={128}
        hint="Keep it. Programs need it to connect to the new database."
      />
      <Switch
        label="Use the smallest instance"
        hint="Otherwise the organization’s plan decides."
        checked={smallest}
        onChange={setSmallest}
      />
      <label className="check">
        <input
          type="checkbox"
          required
          checked={informed}
          onChange={(event) => setInformed(event.target.checked)}
        />
        I know what a new project costs on this organization’s plan.
      </label>
      <footer>
        <button className="primary">Create project</button>
      </footer>
    </form>
  );
}

interface CreatingProps {
  owner: Project;
  onConnected: (connection: api.HostedConnection) => void;
}

export function Creating({ owner, onConnected }: CreatingProps) {
  const { name, password, ready, failure, again } = useView().creations[owner.id]!;
  return (
    <div className="card">
      <Subtitle>
        <bdi>{name}</bdi> {ready ? "is ready" : failure ? "isn’t ready" : "is being created"}
      </Subtitle>
      {!ready && !failure && <Progress text={`${platform} takes a few minutes for this…`} />}
      <Failure text={failure} />
      {(!failure || again) && (
        <p>
          Keep its database password: <Copy what="database password" text={() => password} title="Copy" />
        </p>
      )}
      <footer>
        {ready && (
          <button
            className="primary"
            onClick={() => {
              tell(owner.id);
              onConnected(ready);
            }}
          >
            Continue
          </button>
        )}
        {failure && again && (
          <button className="primary" onClick={again}>
            Try again
          </button>
        )}
        {!ready && <button onClick={() => tell(owner.id)}>{failure ? "Back" : "Stop waiting"}</button>}
      </footer>
    </div>
  );
}
