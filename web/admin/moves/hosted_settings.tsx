// For the preferences: who is signed in to the hosted platform, and which projects there can be reached.
import { useEffect, useState } from "react";
import { Copies, aboutCopies } from "./copies";
import { Failed, SignIn, nameOf, platform, useAccounts } from "./hosted_accounts";
import * as api from "./hosted_api";
import { Failure, Section } from "../../shared/parts/parts";
import { useView } from "../../shared/backend/store";

export function HostedPlatform() {
  const known = useAccounts();
  const [connections, setConnections] = useState<api.HostedConnection[]>([]);
  const [failure, setFailure] = useState("");
  const fail = (error: Error) => setFailure(error.message);
  const { projects } = useView();
  const [moves, setMoves] = useState<api.Move[]>([]);
  const read = async () => {
    setConnections(await api.connections());
    setMoves(await api.allMoves());
  };
  const orphans = moves.filter(
    ({ capturedAt, plan }) => capturedAt && !projects?.some(({ id }) => id === plan.sourceId),
  );
  useEffect(() => void read().catch(fail), []);
  const disconnect = (id: string) => {
    setFailure("");
    api.disconnect(id).then(read).catch(fail);
  };
  return (
    <>
      <Section title={platform} hint="Accounts with which you move projects there.">
        {known.accounts?.length === 0 && !known.waiting && <p className="hint">You aren’t signed in.</p>}
        {!!known.accounts?.length && (
          <ul className="rows">
            {known.accounts.map((account) => (
              <li key={account.id}>
                <div>
                  <strong>
                    <bdi>{nameOf(account)}</bdi>
                  </strong>
                  {account.failure && !known.waiting && <Failed account={account} known={known} />}
                </div>
                <button
                  aria-label={"Sign out of " + nameOf(account)}
                  onClick={() => known.signOut(account.id)}
                >
                  Sign out
                </button>
              </li>
            ))}
          </ul>
        )}
        <SignIn known={known} />
      </Section>
      {(connections.length > 0 || failure) && (
        <Section
          title="Hosted projects"
          hint="This computer keeps the passwords of their databases. A move to one that you forget can’t resume."
        >
          <Failure text={failure} onClose={() => setFailure("")} />
          <ul className="rows">
            {connections.map(({ id, name, projectRef }) => (
              <li key={id}>
                <div>
                  <strong>
                    <bdi>{name}</bdi>
                  </strong>
                  <p className="hint">{projectRef}</p>
                </div>
                <button aria-label={`Forget ${name}`} onClick={() => disconnect(id)}>
                  Forget
                </button>
              </li>
            ))}
          </ul>
        </Section>
      )}
      {orphans.length > 0 && (
        <Section title="Leftover copies" hint={aboutCopies}>
          <Copies moves={orphans} removed={(removed) => setMoves(moves.filter(({ id }) => id !== removed))} />
        </Section>
      )}
    </>
  );
}
