// Assistants: which ones may work on projects, and the server that they reach.
import { useCallback, useEffect, useState, type FormEvent } from "react";
import * as api from "./assistant_api";
import "./assistants.css";
import { NewAssistant, NextSteps, type Setup } from "./new_assistant";
import { Back, Failure, Field, Notice, Section, Switch, Title } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { useView } from "../../shared/backend/store";
import { wordsOf, type Grant } from "./rights";

const list = new Intl.ListFormat("en", { type: "conjunction" });
const time = new Intl.RelativeTimeFormat("en", { numeric: "auto" });

function since(seconds: number) {
  const minutes = Math.round((Date.now() / 1000 - seconds) / 60);
  if (minutes < 60) return time.format(-minutes, "minute");
  if (minutes < 48 * 60) return time.format(-Math.round(minutes / 60), "hour");
  return time.format(-Math.round(minutes / 60 / 24), "day");
}

const date = (seconds: number) => new Date(seconds * 1000).toLocaleDateString("en", { dateStyle: "long" });

function reach({ projects, installation, organizations = [] }: Grant, all: Project[]) {
  if (installation) return "All projects";
  const names = projects.map((id) => all.find((project) => project.id === id)?.name ?? "a deleted project");
  return list.format([...names, ...organizations.map((id) => `organization ${id}`)]);
}

// ---------------------------------------------------------------------------------- Connections

function Connections({
  projects,
  known,
  changed,
}: {
  projects: Project[];
  known: api.Credential[];
  changed: () => void;
}) {
  const [failure, setFailure] = useState("");
  const disconnect = (id: string) =>
    api.disconnect(id).then(changed, (error: Error) => setFailure(error.message));
  if (!known.length) return <p className="hint">No assistant is connected.</p>;
  return (
    <>
      <Failure text={failure} />
      <ul className="rows">
        {known.map(({ id, label, grant, lastUsedAt, expiresAt, refreshExpiresAt = expiresAt }) => (
          <li key={id}>
            <div className="granted">
              <strong>
                <bdi>{label}</bdi>
              </strong>
              <p>
                {reach(grant, projects)}: can {list.format(wordsOf(grant))}.
              </p>
              <p className="hint">
                {lastUsedAt ? `Last used ${since(lastUsedAt)}` : "Never used"}. Valid until{" "}
                {date(refreshExpiresAt)}
              </p>
            </div>
            <button aria-label={"Disconnect " + label} onClick={() => disconnect(id)}>
              Disconnect
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}

// ----------------------------------------------------------------------------------- The server

function ServerSettings({ server, changed }: { server: api.Server; changed: (server: api.Server) => void }) {
  const { settings } = server;
  const [port, setPort] = useState(String(settings.port));
  const [origin, setOrigin] = useState(settings.publicOrigin ?? "");
  const [failure, setFailure] = useState(server.error ?? "");
  const save = (changes: Partial<api.Server["settings"]>) => {
    setFailure("");
    api.changeServer({ ...settings, ...changes }).then(changed, (error: Error) => setFailure(error.message));
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    save({ port: Number(port), publicOrigin: origin || null });
  };
  const edited = port !== String(settings.port) || origin !== (settings.publicOrigin ?? "");
  return (
    <Section
      title="Server"
      hint="Assistants on this computer connect to it. It starts when you connect the first one."
    >
      <Failure text={failure} />
      <Switch
        label="Let assistants connect"
        checked={settings.enabled}
        onChange={(enabled) => save({ enabled })}
      />
      {Object.values(server.rights).flat().includes("docs") && (
        <Switch
          label="Let assistants search the documentation on the internet"
          checked={settings.onlineDocs}
          onChange={(onlineDocs) => save({ onlineDocs })}
        />
      )}
      <form onSubmit={submit}>
        <Field
          label="Port"
          inputMode="numeric"
          pattern="[0-9]+"
          required
          value={port}
          onChange={setPort}
          hint="If you change it, connect your assistants again."
        />
        <Field
          label="Public URL"
          value={origin}
          onChange={setOrigin}
          placeholder="https://kivo.example.com"
          hint="Only for assistants on other computers, which reach this port through an HTTPS proxy of yours."
        />
        {edited && <button>Save</button>}
      </form>
    </Section>
  );
}

export function Assistants({ projects }: { projects: Project[] }) {
  const [server, setServer] = useState<api.Server | null>(null);
  const [known, setKnown] = useState<api.Credential[] | null>(null);
  const [adding, setAdding] = useState<"no" | "asking" | Setup>("no");
  const [connected, setConnected] = useState(""); // the name of the one that has just come
  const [failure, setFailure] = useState("");
  const refresh = useCallback(() => {
    api.connections().then(setKnown, () => {}); // whose reason is shown above every page
  }, []);
  const { trouble } = useView(); // for as long, whatever fails is told above the page
  useEffect(() => {
    setFailure("");
    if (!trouble) api.server().then(setServer, (error: Error) => setFailure(error.message));
  }, [adding, trouble]);
  useEffect(() => {
    refresh();
    const timer = setInterval(refresh, 2000);
    return () => clearInterval(timer);
  }, [refresh, adding]);
  const waits = Boolean(server?.error); // until another program leaves the port
  useEffect(() => {
    if (!waits) return;
    const timer = setInterval(() => api.server().then(setServer, () => {}), 2000);
    return () => clearInterval(timer);
  }, [waits]);
  const close = () => setAdding("no");
  const isAdded = ({ url, key }: Setup) =>
    known?.some(({ id, resource, lastUsedAt }) => (key ? id === key.id && lastUsedAt : resource === url));
  const came = typeof adding === "object" && isAdded(adding);
  if (came) {
    setConnected(adding.label);
    close();
  }

  return (
    <>
      <Back />
      <header className="top">
        <Title>Assistants</Title>
        {adding === "no" && (
          <button className="primary" onClick={() => setAdding("asking")}>
            Connect an assistant
          </button>
        )}
      </header>
      <p className="hint">Let AI assistants work on your projects. You decide what they can do.</p>
      <Failure text={failure} onClose={() => setFailure("")} />
      {adding === "asking" && server && (
        <NewAssistant projects={projects} server={server} begin={setAdding} close={close} />
      )}
      {typeof adding === "object" && <NextSteps setup={adding} change={setAdding} close={close} />}
      {connected && (
        <Notice tone="good" title={connected + " is connected."} onClose={() => setConnected("")} />
      )}
      {known && (known.length > 0 || adding === "no") && (
        <Connections
          projects={projects}
          known={known}
          changed={() => {
            setConnected("");
            refresh();
          }}
        />
      )}
      {server && adding === "no" && (
        <ServerSettings key={JSON.stringify(server)} server={server} changed={setServer} />
      )}
    </>
  );
}
