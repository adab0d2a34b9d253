// Settings of the application itself.
import { useEffect, useState, type FormEvent } from "react";
import { possible } from "./moves/hosted_api";
import { HostedPlatform } from "./moves/hosted_settings";
import { Back, Copy, Failure, Field, Section, Switch, Title } from "../shared/parts/parts";
import type { Metrics, Settings } from "../shared/backend/records";
import { SignedOut } from "../shared/backend/request";
import { backend, show, useView } from "../shared/backend/store";
import { useLoaded } from "../shared/parts/tasks";
import { inWindow } from "../shared/backend/window";

function MetricsForm({ stored, save }: { stored: Metrics; save: (metrics: Metrics) => void }) {
  const [port, setPort] = useState(String(stored.port));
  const address = `http://127.0.0.1:${stored.port}/metrics`;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    save({ ...stored, port: Number(port) });
  };
  return (
    <form onSubmit={submit}>
      <Switch
        label="Serve metrics"
        checked={stored.enabled}
        onChange={(enabled) => save({ enabled, port: enabled ? Number(port) : stored.port })}
      />
      <Failure text={stored.error} />
      {stored.enabled && !stored.error && (
        <p className="value">
          <code>{address}</code>
          <Copy what="metrics address" text={() => address} />
        </p>
      )}
      <Field label="Port" inputMode="numeric" pattern="[0-9]+" required value={port} onChange={setPort}>
        {port !== String(stored.port) && <button>Save</button>}
      </Field>
    </form>
  );
}

export function Application() {
  const [settings, setSettings] = useState<Settings | null>(null);
  const [failure, setFailure] = useState("");
  const fail = (error: Error) => setFailure(error.message);
  const { trouble } = useView(); // for as long, whatever fails is told above the page
  const { value: hasPlatform } = useLoaded(async () => (inWindow ? undefined : possible()), [trouble]);
  useEffect(() => {
    setFailure("");
    if (!trouble) backend.settings().then(setSettings, fail);
  }, [trouble]);
  const waits = Boolean(settings?.metrics?.error); // until another program leaves the port
  useEffect(() => {
    if (!waits) return;
    const timer = setInterval(() => backend.settings().then(setSettings, () => {}), 2000);
    return () => clearInterval(timer);
  }, [waits]);
  // Switches move at once, and back again if the application refuses.
  const change = (changes: Partial<Settings>, shown: Partial<Settings>) => {
    setFailure("");
    setSettings({ ...settings!, ...shown });
    backend.changeSettings(changes).then(setSettings, (error) => {
      setSettings(settings);
      fail(error);
    });
  };
  const signOut = async () => {
    try {
      await backend.signOut!();
    } catch (error) {
      if (!(error instanceof SignedOut)) return fail(error as Error); // the session is still there
    }
    show({ signedOut: true, projects: null, drafts: {} });
  };

  return (
    <>
      <Back />
      <Title>Preferences</Title>
      <Failure text={failure} onClose={() => setFailure("")} />
      {settings?.launchAtLogin !== undefined && (
        <Section title="Startup" hint="Projects that start with Kivo Desktop start then, too.">
          <Switch
            label="Start Kivo Desktop when I log in"
            checked={settings.launchAtLogin}
            onChange={(launchAtLogin) => change({ launchAtLogin }, { launchAtLogin })}
          />
        </Section>
      )}
      {settings?.metrics && (
        <Section title="Metrics" hint="For monitoring tools on this computer.">
          <MetricsForm
            stored={settings.metrics}
            save={({ enabled, port }) =>
              change({ metrics: { enabled, port } }, { metrics: { ...settings.metrics!, enabled } })
            }
          />
        </Section>
      )}
      {hasPlatform && <HostedPlatform />}
      {hasPlatform === false && (
        <Section title="Voveraze" hint="Projects can move there.">
          <p>
            Kivo Desktop needs a few files first, which say how to reach Voveraze. Its README lists them under
            “Moving to the hosted platform”.
          </p>
        </Section>
      )}
      {backend.signOut && (
        <Section title="This browser" hint="Your projects keep running.">
          <button onClick={signOut}>Sign out</button>
        </Section>
      )}
      {backend.quit && (
        <Section title="Quit" hint="Stops all projects. Nothing in them is lost.">
          <button onClick={backend.quit}>Quit Kivo Desktop</button>
        </Section>
      )}
    </>
  );
}
