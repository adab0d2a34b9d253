// Calls from a browser, over the administration API.
import { SignedOut, Unavailable, type Backend } from "./backend";
import type { Operation } from "./records";

const api = "/api/admin/v1/";
const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

// Proves that a change comes from these pages. A sign-in in another tab renews it.
const csrf = () => /(?:^|; )kivo_csrf=([^;]*)/.exec(document.cookie)?.[1] ?? "";

async function ask<T>(method: string, path: string, body?: unknown, headers = {}): Promise<T> {
  let response: Response;
  try {
    response = await fetch(api + path, {
      method,
      headers: {
        ...(method !== "GET" && { "x-kivo-csrf": csrf() }),
        ...(body !== undefined && { "content-type": "application/json" }),
        ...headers,
      },
      body: JSON.stringify(body),
      signal: method === "GET" ? AbortSignal.timeout(10_000) : null, // an answer is always at hand
    });
  } catch {
    throw new Unavailable("Kivo Desktop doesn’t answer. Start it again, if it isn’t running.");
  }
  const text = await response.text();
  if (response.ok) return JSON.parse(text);
  let message = text;
  try {
    message = JSON.parse(text).error;
  } catch {
    // a sentence already
  }
  throw response.status === 401 ? new SignedOut(message) : new Error(message);
}

// Takes the launch token, else the session that this browser has.
export async function signIn(launchToken: string | null) {
  if (launchToken)
    try {
      await ask("POST", "login", { launchToken });
      return;
    } catch (error) {
      if (!(error instanceof SignedOut)) throw error; // used before, perhaps by this very browser
    }
  await ask("GET", "session");
}

// Follows the action to its end. Asking again under the same key never runs it twice, so
// that a request whose answer got lost can be repeated.
async function run<T>(method: string, path: string, body?: unknown): Promise<T> {
  const headers = { "idempotency-key": crypto.randomUUID() };
  const begin = () => ask<{ operationId: string }>(method, path, body, headers);
  const { operationId } = await begin().catch((error) => {
    if (error instanceof Unavailable) return begin();
    throw error;
  });
  for (let wait = 50; ; wait = Math.min(wait * 1.5, 1000)) {
    const operation = await ask<Operation>("GET", "operations/" + operationId).catch((error) => {
      if (error instanceof Unavailable || error instanceof SignedOut) return null; // it goes on all the same
      throw error;
    });
    if (operation?.status === "complete") return operation.result as T;
    if (operation?.status === "failed" || operation?.status === "interrupted")
      throw new Error(operation.error ?? "This was interrupted");
    await pause(wait);
  }
}

export const browser: Backend = {
  list: () => ask("GET", "projects"),
  create: (project) => run("POST", "projects", project),
  update: (id, changes) => run("PATCH", "projects/" + id, changes),
  start: (id) => run("POST", `projects/${id}/start`),
  stop: (id) => run("POST", `projects/${id}/stop`),
  remove: (id) => run("DELETE", "projects/" + id),
  connections: (id) => ask("POST", `projects/${id}/credentials/reveal`),
  settings: () => ask("GET", "settings"),
  changeSettings: (changes) => ask("PATCH", "settings", changes),
  history: () => ask("GET", "operations"),
  signOut: () => ask("DELETE", "session"),
};
