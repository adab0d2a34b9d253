// What pages ask for, and how it goes.
import { useEffect, useReducer, useState } from "react";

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
