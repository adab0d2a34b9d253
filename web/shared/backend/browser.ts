// Calls from a browser, over the administration API.
import type { Backend } from "./backend";
import type { Operation, Settings } from "./records";
import { SignedOut, Unavailable, request, upload } from "./request";

export const ask = <T>(method: string, path: string, body?: unknown, headers = {}) =>
  request<T>(method, "/api/admin/v1/" + path, body, headers);
export const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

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
export async function run<T>(
  method: string,
  path: string,
  body?: unknown,
  report?: (phase: string) => void,
): Promise<T> {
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
      throw new Error(operation.error ?? "This was interrupted. Try again.");
    if (operation?.status === "running" && operation.phase !== "applying") report?.(operation.phase);
    await pause(wait);
  }
}

// Without a desktop nobody logs in to one.
async function forDesktops({ launchAtLogin, ...settings }: Settings): Promise<Settings> {
  const { native } = await ask<{ native: boolean }>("GET", "capabilities");
  return native ? { launchAtLogin, ...settings } : settings;
}

export const browser: Backend = {
  list: () => ask("GET", "projects"),
  create: (project) => run("POST", "projects", project),
  update: (id, changes) => run("PATCH", "projects/" + id, changes),
  start: (id) => run("POST", `projects/${id}/start`),
  stop: (id) => run("POST", `projects/${id}/stop`),
  remove: (id) => run("DELETE", "projects/" + id),
  connections: (id) => ask("POST", `projects/${id}/credentials/reveal`),
  settings: async () => forDesktops(await ask("GET", "settings")),
  changeSettings: async (changes) => forDesktops(await ask("PATCH", "settings", changes)),
  history: (kind) => ask("GET", "operations" + (kind ? "?kind=" + kind : "")),
  backups: {
    save: (id, passphrase, report) =>
      run("POST", `projects/${id}/backup`, { passphrase, restart: true }, report),
    upload: async (file, report) =>
      (await upload<{ uploadId: string }>("/api/admin/v1/backups/upload", file, report)).uploadId,
    restore: (backup, report) => run("POST", "backups/restore", backup, report),
  },
  signOut: () => ask("DELETE", "session"),
};
