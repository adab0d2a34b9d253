// Accounts on the hosted platform. People sign in on the platform's own page, which opens in another tab.
import { useCallback, useEffect, useState, type ReactNode } from "react";
import * as api from "./hosted_api";
import { Button, Failure, Notice, Reason, dateOf } from "../../shared/parts/parts";
import { isAbout } from "../../shared/parts/failures";

export const platform = "Voveraze";

// Whoever has left the platform's page for that long has to begin again.
const timeToSignIn = 600;

const list = new Intl.ListFormat("en");
const date = new Intl.DateTimeFormat("en", { dateStyle: "long" });

// An account with what it can see over there, or why it can't see anything any more.
export interface Known extends api.Account {
  reach?: api.Reach;
  failure?: string;
}

// The platform tells no names of people, so an account is known by its organizations.
export const nameOf = ({ reach, createdAt }: Known) =>
  list.format(reach?.organizations.map(({ name, slug }) => name ?? slug) ?? []) ||
  `Account of ${date.format(dateOf(createdAt))}`;

interface Waiting {
  id: string;
  url?: string; // unknown after a reload
  replaces: string[]; // accounts that no longer work
}

// A sign-in is over when it can't succeed any more. Whatever else goes wrong may pass.
const isOver = (message: string) => isAbout(message, "signInOver");

export function useAccounts() {
  const [accounts, setAccounts] = useState<Known[] | null>(null);
  const [waiting, setWaiting] = useState<Waiting | null>(null);
  const [trouble, setTrouble] = useState(""); // which may pass
  const [failure, setFailure] = useState("");
  const [busy, setBusy] = useState(false);
  const fail = (error: Error) => setFailure(error.message);

  const look = useCallback(({ id, createdAt, status }: api.Account) => {
    const know = (more: Partial<Known>) =>
      setAccounts(
        (all) => all?.map((one) => (one.id === id ? { id, createdAt, status, ...more } : one)) ?? null,
      );
    know({});
    api.discover({ oauthAccountId: id }).then(
      (reach) => know({ reach }),
      (error: Error) => know({ failure: error.message }),
    );
  }, []);

  const read = useCallback(async () => {
    const all = await api.accounts();
    const connected = all.filter(({ status }) => status === "connected");
    setAccounts(connected);
    connected.forEach(look);
    for (const { id, createdAt } of all.filter(({ status }) => status === "pending"))
      if (createdAt + timeToSignIn < Date.now() / 1000) api.signOut(id).catch(() => {});
      else setWaiting((known) => known ?? { id, replaces: [] });
  }, [look]);
  useEffect(() => void read().catch(fail), [read]);

  useEffect(() => {
    if (!waiting) return;
    let timer = 0;
    let left = false;
    const poll = async () => {
      try {
        const { status } = await api.pollSignIn(waiting.id);
        if (left) return;
        setTrouble("");
        if (status === "connected") {
          await Promise.allSettled(waiting.replaces.map(api.signOut));
          setWaiting(null);
          return await read();
        }
      } catch (error) {
        const { message } = error as Error;
        if (left) return;
        if (isOver(message)) {
          api.signOut(waiting.id).catch(() => {});
          setWaiting(null);
          return setFailure(message);
        }
        setTrouble(message);
      }
      timer = window.setTimeout(poll, 2000);
    };
    timer = window.setTimeout(poll, 1000);
    return () => {
      left = true;
      clearTimeout(timer);
    };
  }, [waiting, read]);

  const signIn = async () => {
    const tab = open("", "_blank"); // browsers allow it only now
    if (tab) tab.document.body.textContent = `Opening ${platform}…`;
    setFailure("");
    setBusy(true);
    try {
      const { id, authorizationUrl: url } = await api.startSignIn();
      if (tab) {
        tab.opener = null;
        tab.location.replace(url);
      }
      const gone = accounts?.filter(({ failure }) => failure && api.isAccess(failure)) ?? [];
      setWaiting({ id, url, replaces: gone.map(({ id }) => id) });
    } catch (error) {
      tab?.close();
      fail(error as Error);
    }
    setBusy(false);
  };
  const cancel = () => {
    if (waiting) api.signOut(waiting.id).catch(() => {});
    setWaiting(null);
    setTrouble("");
  };
  const signOut = (id: string) => {
    setFailure("");
    api.signOut(id).then(read).catch(fail);
  };
  return { accounts, waiting, trouble, failure, busy, signIn, cancel, signOut, look };
}

export type Accounts = ReturnType<typeof useAccounts>;

// What leads to a sign-in, or waits for it. `children` stand beside the button.
export function SignIn({ known, children }: { known: Accounts; children?: ReactNode }) {
  const { accounts, waiting, trouble, failure, busy, signIn, cancel } = known;
  const signedIn = accounts?.some(({ failure }) => !failure);
  return (
    <>
      <Failure text={failure} />
      {waiting ? (
        <>
          <div role="status">
            <p>
              Sign in to {platform} on the page that has opened in another tab.{" "}
              {waiting.url && (
                <a href={waiting.url} target="_blank" rel="noopener noreferrer">
                  Open it again
                </a>
              )}
            </p>
            {trouble && <Reason text={trouble} />}
          </div>
          <footer>
            <button type="button" onClick={cancel}>
              Cancel
            </button>
          </footer>
        </>
      ) : (
        <footer>
          <Button type="button" className={signedIn ? "" : "primary"} busy={busy} onClick={signIn}>
            {signedIn ? "Use another account" : `Sign in to ${platform}`}
          </Button>
          {children}
        </footer>
      )}
    </>
  );
}

// An account that fails can be signed in to again, or just be asked again.
export function Failed({ account, known }: { account: Known; known: Accounts }) {
  return (
    <Notice tone="bad">
      <Reason text={account.failure!} />
      <button type="button" onClick={known.signIn}>
        Sign in again
      </button>{" "}
      <button type="button" onClick={() => known.look(account)}>
        Try again
      </button>
    </Notice>
  );
}
