// The assistants' side of the administration API.
import type { Grant } from "./rights";
import { request } from "../../shared/backend/request";

const ask = <T>(method: string, path: string, body?: unknown) =>
  request<T>(method, "/api/admin/v1/mcp" + path, body);

export interface Server {
  settings: { enabled: boolean; port: number; onlineDocs: boolean; publicOrigin: string | null };
  url: string | null; // while it runs
  error: string | null;
  rights: Record<string, string[]>; // by right, the groups of tools that it opens
}

export interface Credential {
  id: string;
  label: string;
  grant: Grant;
  expiresAt: number; // this and those below in seconds since 1970
  revoked: boolean;
  lastUsedAt: number | null;
  resource?: string; // of one that a program got by itself
  refreshExpiresAt?: number;
}

export interface Question {
  clientName: string;
  redirectUri: string;
  profile: { label: string; grant: Grant };
  targets: string[];
}

export const server = () => ask<Server>("GET", "");
export const changeServer = (settings: Server["settings"]) => ask<Server>("PUT", "", settings);
export const setUp = (wanted: { label: string; grant: Grant; features: string[]; remote: boolean }) =>
  ask<{ id: string; url: string }>("POST", "/setup", wanted);
export const cancelSetup = (id: string) => ask("DELETE", "/setup/" + id);

// Those that still open something.
export async function connections() {
  const { credentials } = await ask<{ credentials: Credential[] }>("GET", "/credentials");
  const now = Date.now() / 1000;
  return credentials.filter(
    ({ revoked, expiresAt, refreshExpiresAt = expiresAt }) => !revoked && refreshExpiresAt > now,
  );
}
export const issue = (label: string, grant: Grant) =>
  ask<{ token: string; credential: Credential }>("POST", "/credentials", {
    label,
    grant,
    expiresAt: Math.floor(Date.now() / 1000) + 90 * 86_400 - 60,
  });
export const disconnect = (id: string) => ask("DELETE", "/credentials/" + id);

export const question = (id: string) => ask<Question>("GET", "/consent/" + id);
export const answer = (id: string, approve: boolean) =>
  ask<{ redirect: string }>("POST", "/consent/" + id, { approve });

export const secretRequest = (id: string) =>
  ask<{ name: string; projectName: string; completed: boolean }>("GET", "/secrets/" + id);
export const storeSecret = (id: string, value: string) => ask("POST", "/secrets/" + id, { value });
