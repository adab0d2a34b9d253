// What pages ask for, and how it goes.
import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useInsertionEffect,
  useReducer,
  useRef,
  useState,
} from "react";

// Whether somebody can see these pages. Behind a sign-in, or while the project rests, they keep what was typed,
// and load nothing.
export const Shown = createContext(true);

// Always the same function, which does what the latest `action` does: for effects that need it, but shouldn't run
// again because it is another one.
export function useLatest<A extends unknown[], R>(action: (...args: A) => R) {
  const latest = useRef(action);
  useInsertionEffect(() => void (latest.current = action));
  return useCallback((...args: A) => latest.current(...args), []);
}

// Lets the browser ask before somebody leaves the page and loses something. What is gone with the browser's Back,
// too, stays and asks by itself.
export function useLeaving(loses: boolean, ask?: () => void) {
  const stay = useLatest((here: string) => {
    if (!ask) return;
    history.pushState(null, "", here); // before the page follows
    ask();
  });
  useEffect(() => {
    if (!loses) return;
    const { href } = location;
    const leave = (event: Event) => event.preventDefault();
    const goBack = () => stay(href);
    addEventListener("beforeunload", leave);
    addEventListener("popstate", goBack);
    return () => {
      removeEventListener("beforeunload", leave);
      removeEventListener("popstate", goBack);
    };
  }, [loses, stay]);
}

// Always the same list while it holds the same.
function useSame(list: unknown[]) {
  const [known, setKnown] = useState(list);
  if (list.length === known.length && list.every((item, index) => Object.is(item, known[index])))
    return known;
  setKnown(list);
  return list;
}

interface Loaded<T> {
  value?: T; // the one before, until the next is there
  failure?: Error;
  loading: boolean;
}

// What `load` gives, read again whenever `inputs` change, `reload` is called or the page is back.
export function useLoaded<T>(load: (signal: AbortSignal) => Promise<T>, inputs: unknown[]) {
  const [state, setState] = useState<Loaded<T>>({ loading: true });
  const [turn, reload] = useReducer((turn: number) => turn + 1, 0);
  const shown = useContext(Shown);
  const read = useLatest(load);
  const wanted = useSame(inputs);
  useEffect(() => {
    if (!shown) return;
    const control = new AbortController();
    setState(({ value, failure }) => ({ value, failure, loading: true }));
    read(control.signal).then(
      (value) => control.signal.aborted || setState({ value, loading: false }),
      (error: Error) =>
        control.signal.aborted || setState(({ value }) => ({ value, failure: error, loading: false })),
    );
    return () => control.abort();
  }, [read, wanted, turn, shown]);
  return { ...state, reload };
}

// Runs one action at a time, and keeps why the last one failed.
export function useAction() {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<Error | null>(null);
  const act = async (action: () => Promise<unknown>) => {
    if (busy) return;
    setBusy(true);
    setFailure(null);
    try {
      await action();
    } catch (error) {
      setFailure(error as Error);
    }
    setBusy(false);
  };
  return { act, busy, failure, forget: () => setFailure(null) };
}
