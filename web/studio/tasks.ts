// What the pages ask of the application, and how it goes.
import { useEffect, useReducer, useState, useSyncExternalStore } from "react";
import { SignedOut, request } from "../src/request";
import { show } from "../src/store";

// Whoever isn't signed in any more is asked to sign in again, with all that he typed still there.
export async function signedIn<T>(answer: Promise<T>): Promise<T> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof SignedOut) show({ signedOut: true });
    throw error;
  }
}

export const ask = <T>(method: string, path: string, body?: unknown) =>
  signedIn(request<T>(method, path, body));

// A value that several parts of the pages show, and that stays while they come and go.
export function shared<T>(value: T) {
  const readers = new Set<() => void>();
  const subscribe = (reader: () => void) => {
    readers.add(reader);
    return () => void readers.delete(reader);
  };
  return {
    get: () => value,
    set(next: T) {
      value = next;
      readers.forEach((reader) => reader());
    },
    use: () => useSyncExternalStore(subscribe, () => value),
  };
}

interface Loaded<T> {
  value?: T; // the one before, until the next is there
  failure?: string;
  loading: boolean;
}

// What `load` gives, read again whenever `inputs` change or `reload` is called.
export function useLoaded<T>(load: (signal: AbortSignal) => Promise<T>, inputs: unknown[]) {
  const [state, setState] = useState<Loaded<T>>({ loading: true });
  const [turn, reload] = useReducer((turn: number) => turn + 1, 0);
  useEffect(() => {
    const control = new AbortController();
    setState(({ value, failure }) => ({ value, failure, loading: true }));
    load(control.signal).then(
      (value) => control.signal.aborted || setState({ value, loading: false }),
      (error: Error) =>
        control.signal.aborted ||
        setState(({ value }) => ({ value, failure: error.message, loading: false })),
    );
    return () => control.abort();
  }, [...inputs, turn]);
  return { ...state, reload };
}

// Runs one action at a time, and keeps why the last one failed.
export function useAction() {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const act = async (action: () => Promise<unknown>) => {
    if (busy) return;
    setBusy(true);
    setFailure("");
    try {
      await action();
    } catch (error) {
      setFailure((error as Error).message);
    }
    setBusy(false);
  };
  return { act, busy, failure, forget: () => setFailure("") };
}
