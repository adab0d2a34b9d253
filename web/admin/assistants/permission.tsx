// Questions that assistants have for a person. Their programs open these pages in the browser.
import { useState, type FormEvent, type ReactNode } from "react";
import * as api from "./assistant_api";
import { Button, Failure, Field, Logo, Title } from "../../shared/parts/parts";
import { useAction, useLoaded } from "../../shared/parts/tasks";
import { wordsOf } from "./rights";

const Page = ({ title, children }: { title: string; children?: ReactNode }) => (
  <main className="sign-in">
    <Logo size={64} />
    <Title>{title}</Title>
    {children}
  </main>
);

// Nothing until it is known whether there is such a request.
const Closed = ({ reason }: { reason?: Error }) =>
  reason && (
    <Page title="This request is no longer open">
      <Failure text={reason} />
    </Page>
  );

const here = ["127.0.0.1", "localhost", "[::1]"];

export function Permission({ id }: { id: string }) {
  const { value: found, failure: closed } = useLoaded(() => api.question(id), [id]);
  const { act, failure } = useAction();
  const [decided, setDecided] = useState(false);
  if (decided)
    return (
      <Page title="Done">
        <p>Go back to your assistant. You can close this page.</p>
      </Page>
    );
  if (!found) return <Closed reason={closed} />;

  const { clientName, redirectUri, profile, targets } = found;
  const { hostname, host } = new URL(redirectUri);
  const decide = (allow: boolean) =>
    act(async () => {
      const { redirect } = await api.answer(id, allow);
      setDecided(true);
      location.assign(redirect);
    });
  return (
    <Page title={`Connect ${profile.label}?`}>
      <p>
        A program that calls itself{" "}
        <strong>
          <bdi>{clientName}</bdi>
        </strong>{" "}
        wants to use the connection you set up.
      </p>
      <h2>It can work on</h2>
      <ul className="plain">
        {profile.grant.installation && <li>All projects and organizations, including new ones</li>}
        {targets.map((target) => (
          <li key={target}>{target}</li>
        ))}
      </ul>
      <h2>It can</h2>
      <ul className="plain">
        {wordsOf(profile.grant).map((words) => (
          <li key={words}>{words}</li>
        ))}
      </ul>
      <p className="hint">
        {here.includes(hostname)
          ? "Your answer goes to a program on this computer."
          : `Your answer goes to ${host}. Allow this only if that address belongs to your assistant.`}{" "}
        You can disconnect it at any time under Assistants.
      </p>
      <Failure text={failure} />
      <footer>
        <button className="primary" onClick={() => decide(true)}>
          Allow
        </button>
        <button onClick={() => decide(false)}>Don’t allow</button>
      </footer>
    </Page>
  );
}

export function SecretEntry({ id }: { id: string }) {
  const { value: found, failure: closed } = useLoaded(() => api.secretRequest(id), [id]);
  const { act, busy, failure } = useAction();
  const [value, setValue] = useState("");
  const [stored, setStored] = useState(false);
  if (stored || found?.completed)
    return (
      <Page title="The secret is saved">
        <p>Tell your assistant to continue. You can close this page.</p>
      </Page>
    );
  if (!found) return <Closed reason={closed} />;

  const store = (event: FormEvent) => {
    event.preventDefault();
    void act(async () => {
      await api.storeSecret(id, value);
      setStored(true);
    });
  };
  return (
    <Page title={`A secret for ${found.projectName}`}>
      <p>
        Your assistant asks for it on behalf of the project’s functions, and isn’t shown what you type here.
        But each function can read it, also one that the assistant writes.
      </p>
      <form onSubmit={store}>
        <Field
          label={found.name}
          type="password"
          required
          maxLength={4096}
          value={value}
          onChange={setValue}
          autoFocus
        />
        <Failure text={failure} />
        <Button className="primary" busy={busy}>
          Save
        </Button>
      </form>
    </Page>
  );
}

// The page of /recovery that the address asks for; none where it asks for nothing.
export function questionOf(address: Location) {
  if (address.pathname !== "/recovery") return null;
  const asked = new URLSearchParams(address.search);
  const authorization = asked.get("mcpAuthorize");
  const secret = asked.get("mcpSecret");
  if (authorization) return <Permission id={authorization} />;
  return secret && <SecretEntry id={secret} />;
}
