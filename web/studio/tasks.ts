// What the pages ask of the application, and how it goes.
import { useSyncExternalStore } from "react";
import { SignedOut, request } from "../shared/backend/request";
import { show } from "../shared/backend/store";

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
