// The project's edge functions, the secrets that they get, and what they run on.
import { useEffect, useState, type FormEvent } from "react";
import { Button, Failure, Field, Icon, Notice, Title, sizeText } from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import {
  cancelAddon,
  change,
  fresh,
  functions,
  installAddon,
  readAddon,
  readFunctions,
  removeAddon,
  type Addon,
  type EdgeFunction,
  type Listing,
} from "./function_api";
import { FunctionPage } from "./function_page";
import { DeleteDialog, Split } from "./parts";
import { link, project, type SectionProps } from "./place";
import { ask } from "./tasks";

const enable = (enabled: boolean, { settings }: Listing) =>
  change("PUT", functions + "/settings", { enabled, revision: settings.revision });

// ------------------------------------------------------------------------- Before there are any

// One button, for all that is missing.
function Start({ addon, listing, onDone }: { addon: Addon; listing: Listing; onDone: () => void }) {
  const [progress, setProgress] = useState<Addon | null>(null);
  const { act, busy, failure } = useAction();
  const installed = addon.state === "ready";
  const start = () =>
    act(async () => {
      try {
        if (!installed) await installAddon(setProgress);
      } finally {
        setProgress(null);
      }
      await enable(true, listing);
      onDone();
    });
  const { receivedBytes = 0, id } = progress?.operation ?? {};
  return (
    <div className="page">
      <Title>Edge Functions</Title>
      <p>
        Write functions in TypeScript, and call them at the project’s URL. They run on this computer, apart
        from your other programs and files.
      </p>
      {!addon.engineSupported ? (
        <Notice>
          <p>This system doesn’t let Kivo Desktop isolate programs, so functions can’t run here.</p>
        </Notice>
      ) : !addon.artifactId ? (
        <Notice>
          <p>This copy of Kivo Desktop comes without the runtime that functions need.</p>
        </Notice>
      ) : (
        <>
          {listing.settings.enabled && installed && (
            <Notice>
              <p>Kivo Desktop has a new runtime for functions. Turn them on again to use it.</p>
            </Notice>
          )}
          {addon.state === "incompatible" && (
            <Notice tone="bad">
              <p>Files of the functions’ runtime are damaged. Turn functions on again to replace them.</p>
            </Notice>
          )}
          <Failure text={failure} />
          <div className="tools">
            <Button className="primary" busy={busy} onClick={start}>
              Turn on edge functions
            </Button>
            {id && <button onClick={() => cancelAddon(id)}>Cancel</button>}
          </div>
          <p className="hint" role="status">
            {progress?.state === "downloading" && `Copying the runtime: ${sizeText(receivedBytes)}`}
            {progress?.state === "verifying" && "Checking the runtime…"}
            {busy && !progress && "Restarting the project…"}
            {!busy &&
              `${installed ? "" : `Installs their runtime, Deno (${sizeText(addon.downloadBytes)}). `}The project restarts, which takes a moment.`}
          </p>
        </>
      )}
    </div>
  );
}

// ------------------------------------------------------------------------------ Secrets, settings

interface Secrets {
  names: string[];
  revision: number;
}

function SecretsPage() {
  const { value, failure, reload } = useLoaded(() => ask<Secrets>("GET", functions + "/secrets"), []);
  const [name, setName] = useState("");
  const [secret, setSecret] = useState("");
  const { act, busy, failure: refusal } = useAction();
  const [leaving, setLeaving] = useState(""); // once somebody agrees
  const save = async (more: object) => {
    await change("PUT", functions + "/secrets", { expectedRevision: value!.revision, ...more });
    reload();
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    act(async () => {
      await save({ name, value: secret });
      setName("");
      setSecret("");
    });
  };
  return (
    <>
      <Title>Secrets</Title>
      <p className="hint">
        Every function of this project gets them: <code>Deno.env.get("NAME")</code>. Saving one restarts the
        project, which takes a moment.
      </p>
      <Failure text={failure || refusal} />
      <ul className="entries">
        {value?.names.map((name) => (
          <li key={name}>
            <code>{name}</code>
            <button className="quiet" disabled={busy} onClick={() => setLeaving(name)}>
              Delete {name}
            </button>
          </li>
        ))}
      </ul>
      <form className="form" onSubmit={submit}>
        <Field label="Name" value={name} onChange={setName} required pattern="[A-Za-z_][A-Za-z0-9_]*" />
        <Field
          label="Value"
          value={secret}
          onChange={setSecret}
          required
          type="password"
          autoComplete="new-password"
        />
        <Button className="primary" busy={busy || !value}>
          Save secret
        </Button>
      </form>
      {leaving && (
        <DeleteDialog
          title={`Delete “${leaving}”?`}
          onDelete={() => save({ name: leaving, delete: true }).then(() => setLeaving(""))}
          onClose={() => setLeaving("")}
        >
          <p>Functions that need it will fail. The project restarts, which takes a moment.</p>
        </DeleteDialog>
      )}
    </>
  );
}

function SettingsPage({ listing, onDone }: { listing: Listing; onDone: () => void }) {
  const { act, busy, failure } = useAction();
  return (
    <>
      <Title>Runtime</Title>
      <p>Functions are on in this project. They run on Deno, which all projects share.</p>
      <Failure text={failure} />
      <div className="tools">
        <Button busy={busy} onClick={() => act(() => enable(false, listing).then(onDone))}>
          Turn off functions
        </Button>
        <Button
          busy={busy}
          onClick={() => act(() => enable(false, listing).then(removeAddon).finally(onDone))}
        >
          Turn off and remove the runtime
        </Button>
      </div>
      <p className="hint">Your functions stay, and work again once you turn them on.</p>
    </>
  );
}

// ------------------------------------------------------------------------------------- The section

const isToRedeploy = ({ status, error }: EdgeFunction) => Boolean(error) || status === "REDEPLOY_REQUIRED";

// Their record was damaged, or files of theirs.
function Redeploy({ functions }: { functions: EdgeFunction[] }) {
  const affected = functions.filter(isToRedeploy);
  if (!affected.length) return null;
  return (
    <Notice tone="bad" title="Some functions have to be deployed again.">
      <p>
        {affected.map(({ slug }, at) => (
          <span key={slug}>
            {at > 0 && ", "}
            <a href={link("functions", slug)}>{slug}</a>
          </span>
        ))}
      </p>
    </Notice>
  );
}

function List({ listing, chosen }: { listing: Listing; chosen: string }) {
  const entry = (path: string, title: string, note?: string) => (
    <li key={path}>
      <a href={link("functions", path)} aria-current={path === chosen ? "page" : undefined}>
        {title}
        {note && <span className="hint">{note}</span>}
      </a>
    </li>
  );
  return (
    <>
      <a className="button" href={link("functions", fresh)}>
        <Icon name="plus" /> New function
      </a>
      <ul>
        {listing.functions.map((one) =>
          entry(one.slug, one.slug, isToRedeploy(one) ? "Deploy again" : undefined),
        )}
      </ul>
      <ul>
        {entry("secrets", "Secrets")}
        {entry("settings", "Runtime")}
      </ul>
    </>
  );
}

export default function Functions({ path: [chosen = ""] }: SectionProps) {
  const { value, failure, reload } = useLoaded(
    async () => ({ addon: await readAddon(), listing: await readFunctions() }),
    [project],
  );
  useEffect(() => {
    const again = () => document.hidden || reload();
    addEventListener("visibilitychange", again); // an assistant may have deployed some
    return () => removeEventListener("visibilitychange", again);
  }, [reload]);
  if (!value) return <Failure text={failure} />;
  const { addon, listing } = value;
  if (!listing.ready) return <Start addon={addon} listing={listing} onDone={reload} />;
  const known = listing.functions.find(({ slug }) => slug === chosen);
  return (
    <Split
      title="Edge Functions"
      home={link("functions")}
      chosen={Boolean(chosen)}
      list={<List listing={listing} chosen={chosen || fresh} />}
    >
      <Failure text={failure} />
      <Redeploy functions={listing.functions} />
      {chosen === "secrets" ? (
        <SecretsPage />
      ) : chosen === "settings" ? (
        <SettingsPage listing={listing} onDone={reload} />
      ) : (
        <FunctionPage key={chosen} id={chosen || fresh} known={known} onChange={reload} />
      )}
    </Split>
  );
}
