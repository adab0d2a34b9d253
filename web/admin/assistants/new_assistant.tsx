// How another assistant is connected: what it may do, then what is left to do in its own program.
import { useState, type FormEvent } from "react";
import * as api from "./assistant_api";
import { Button, Copy, Failure, Field, Section, Subtitle, Switch } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { useAction } from "../../shared/parts/tasks";
import { rights, type Grant } from "./rights";

const settingsFor = (url: string, token?: string) =>
  JSON.stringify(
    {
      mcpServers: {
        kivo: { type: "http", url, ...(token && { headers: { Authorization: "Bearer " + token } }) },
      },
    },
    null,
    2,
  );

const Code = ({ what, text }: { what: string; text: string }) => (
  <div className="code">
    <div className="value">
      <pre role="figure" aria-label={what}>
        {text}
      </pre>
      <Copy what={what} text={() => text} />
    </div>
  </div>
);

export interface Setup {
  id: string;
  url: string;
  label: string;
  grant: Grant;
  key?: { id: string; token: string }; // for one that can't ask in the browser
}

interface Steps {
  setup: Setup;
  change: (setup: Setup) => void;
  close: () => void;
}

// What is left to do in the assistant's own program.
export function NextSteps({ setup, change, close }: Steps) {
  const { act, busy, failure } = useAction();
  const cancel = () => api.cancelSetup(setup.id);
  const makeKey = () =>
    act(async () => {
      const { credential, token } = await api.issue(setup.label, setup.grant);
      change({ ...setup, key: { id: credential.id, token } });
      await cancel(); // nobody needs the other way any more
    });
  const waiting = (
    <p role="status" className="hint">
      Waiting for it to connect…
    </p>
  );
  if (setup.key)
    return (
      <Section title={`Connect ${setup.label}`} hint="One more step, in the assistant itself.">
        <Subtitle level="h3">Add an MCP server with these settings</Subtitle>
        <Code
          what="the settings with a key"
          text={settingsFor(new URL("/mcp", setup.url).href, setup.key.token)}
        />
        <p>They contain a key, which is valid for 90 days. Copy them now: the key isn’t shown again.</p>
        {waiting}
        <button onClick={close}>Done</button>
      </Section>
    );
  return (
    <Section follows title={`Connect ${setup.label}`} hint="Two more steps, both in the assistant itself.">
      <ol className="steps">
        <li>
          Add an MCP server. Most assistants take these settings:
          <Code what="the settings" text={settingsFor(setup.url)} />
          Others only ask for a URL:
          <Code what="the URL" text={setup.url} />
        </li>
        <li>Let it connect. It opens a page in your browser, where you allow the connection.</li>
      </ol>
      {waiting}
      <details>
        <summary>It doesn’t open a page</summary>
        <p>
          Then it needs other settings, with a key in them.{" "}
          <Button busy={busy} onClick={makeKey}>
            Create a key
          </Button>
        </p>
        {failure && <p className="trouble">{failure.message}</p>}
      </details>
      <button onClick={() => cancel().finally(close)}>Cancel</button>
    </Section>
  );
}

export function NewAssistant({
  projects,
  server,
  begin,
  close,
}: {
  projects: Project[];
  server: api.Server;
  begin: (setup: Setup) => void;
  close: () => void;
}) {
  const [label, setLabel] = useState("");
  const [everywhere, setEverywhere] = useState(false);
  const [chosen, choose] = useState(projects.length === 1 ? [projects[0]!.id] : []);
  const [scopes, setScopes] = useState(rights.filter(({ usual }) => usual).map(({ scope }) => scope));
  const [remote, setRemote] = useState(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const toggle = (all: string[], one: string, on: boolean) =>
    on ? [...all, one] : all.filter((each) => each !== one);
  const offered = rights.filter((right) => server.rights[right.scope] && (everywhere || !right.everywhere));
  const granted = offered.map(({ scope }) => scope).filter((scope) => scopes.includes(scope));
  const ready = granted.length > 0 && (everywhere || chosen.length > 0);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (busy) return;
    setBusy(true);
    const grant = { projects: everywhere ? [] : chosen, installation: everywhere, scopes: granted };
    const features = [...new Set(granted.flatMap((scope) => server.rights[scope]!))];
    api.setUp({ label, grant, features, remote }).then(
      (made) => begin({ ...made, label, grant }),
      (error: Error) => {
        setFailure(error.message);
        setBusy(false);
      },
    );
  };
  return (
    <form onSubmit={submit}>
      <Section title="Connect an assistant">
        <Failure text={failure} />
        <Field
          label="Name"
          required
          maxLength={40}
          value={label}
          onChange={setLabel}
          placeholder="My assistant"
          autoFocus
        />
        <fieldset>
          <legend>It can work on</legend>
          {projects.map(({ id, name }) => (
            <Switch
              key={id}
              label={name}
              checked={everywhere || chosen.includes(id)}
              disabled={everywhere}
              onChange={(on) => choose(toggle(chosen, id, on))}
            />
          ))}
          <Switch label="All projects, including new ones" checked={everywhere} onChange={setEverywhere} />
        </fieldset>
        <fieldset>
          <legend>It can</legend>
          {offered.map(({ scope, words, hint }) => (
            <Switch
              key={scope}
              label={words[0]!.toUpperCase() + words.slice(1)}
              hint={hint}
              checked={scopes.includes(scope)}
              onChange={(on) => setScopes(toggle(scopes, scope, on))}
            />
          ))}
        </fieldset>
        {server.settings.publicOrigin && (
          <Switch label="It runs on another computer" checked={remote} onChange={setRemote} />
        )}
        <footer>
          <Button className="primary" busy={busy} disabled={!ready}>
            Next
          </Button>
          <button type="button" onClick={close}>
            Cancel
          </button>
          {!ready && (
            <span className="hint">
              {granted.length ? "Choose a project that it can work on." : "Choose what it can do."}
            </span>
          )}
        </footer>
      </Section>
    </form>
  );
}
