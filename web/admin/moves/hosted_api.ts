// The hosted platform's side of the administration API: accounts there, projects there, and moves to them.
import { ask, pause, run } from "../../shared/backend/browser";
import type { HostedConnection } from "../../shared/backend/records";
import { Unavailable } from "../../shared/backend/request";
import { isAbout } from "../../shared/parts/failures";

export type { HostedConnection };

export const possible = async () => (await ask<{ known: boolean }>("GET", "hosted/platform")).known;

// Lists wait while the application asks the platform something, which can take long.
async function patiently<T>(read: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++)
    try {
      return await read();
    } catch (error) {
      if (!(error instanceof Unavailable) || attempt === 6) throw error;
      await pause(1000);
    }
}

// ----------------------------------------------------------------------------- Accounts

export interface Account {
  id: string;
  createdAt: number; // seconds since 1970
  status: "pending" | "connected";
}

// How a request reaches the platform: by an account, or by a token that somebody made there.
export type Access = { oauthAccountId: string } | { accessToken: string };

// Whether a failure means that the platform has to be given another account or token.
export const isAccess = (failure: string) => isAbout(failure, "access");

export interface Reach {
  organizations: { slug: string; name: string | null }[];
  projects: HostedProject[];
}

export interface HostedProject {
  projectRef: string;
  name: string | null;
  organizationSlug: string | null;
  region: string | null;
  status: string | null;
}

export const accounts = () => patiently(() => ask<Account[]>("GET", "hosted/accounts"));
export const startSignIn = () => ask<{ id: string; authorizationUrl: string }>("POST", "hosted/oauth/start");
export const pollSignIn = (id: string) =>
  ask<{ status: Account["status"] }>("POST", `hosted/accounts/${id}/poll`);
export const signOut = (id: string) => ask("DELETE", "hosted/accounts/" + id);

// Lists come as the platform gave them. What has no identity there can't be chosen.
function usable<T extends { name?: string | null }>(list: unknown, identity: keyof T) {
  const isText = (value: unknown) => typeof value === "string";
  return (Array.isArray(list) ? (list as T[]) : [])
    .filter((one) => isText(one?.[identity]))
    .map((one) => (isText(one.name) ? one : { ...one, name: null }));
}

export async function discover(access: Access): Promise<Reach> {
  const { organizations, projects } = await ask<Reach>("POST", "hosted/discover", access);
  return { organizations: usable(organizations, "slug"), projects: usable(projects, "projectRef") };
}

// ----------------------------------------------------------------------------- Projects

export interface NewHostedProject {
  name: string;
  organizationSlug: string;
  region: string;
  databasePassword: string;
  freeInstanceOnly: boolean;
  acknowledgeBilling: boolean;
}

interface Region {
  code: string;
  name?: string | null;
  status?: string | null; // of one that takes no new projects
}

export async function regions(access: Access, organizationSlug: string) {
  const { regions } = await ask<{ regions: unknown }>("POST", "hosted/regions", {
    ...access,
    organizationSlug,
  });
  return usable<Region>(regions, "code").filter(({ code, status }) => code && !status);
}

export const create = (access: Access, project: NewHostedProject) =>
  run<{ projectRef: string }>("POST", "hosted/projects", { ...access, project });

export const connections = () => patiently(() => ask<HostedConnection[]>("GET", "hosted/connections"));
export const disconnect = (id: string) => ask("DELETE", "hosted/connections/" + id);

// Without a database URL, the one that is known already stays.
export const connect = (access: Access, projectRef: string, databaseUrl = "") =>
  ask<HostedConnection>("POST", "hosted/connections", { ...access, projectRef, databaseUrl });

// The platform says where the database is.
export const connectByPassword = (access: Access, projectRef: string, databasePassword: string) =>
  ask<HostedConnection>("POST", "hosted/connect-created", { ...access, projectRef, databasePassword });

// -------------------------------------------------------------------------------- Moves

export interface Table {
  schema: string;
  name: string;
}

// What there is to take along. Tables and buckets are known while the project runs.
export interface Options {
  tables: Table[];
  buckets: { id: string; name: string }[];
  providers: string[];
  supportedProviders: string[];
  smtpConfigured: boolean;
  functions: string[];
  functionSecretNames: string[];
}

// What is taken along. Where there is no list, everything is.
export interface Selection {
  dataTables: Table[] | null;
  bucketIds: string[] | null;
  keepSourceStopped: boolean;
  applicationData: boolean;
  users: boolean;
  buckets: boolean;
  files: boolean;
  authSettings: boolean;
  smtp: boolean;
  oauthProviders: string[];
  functions: string[] | null;
  functionSecrets: string[] | null;
}

export interface MailServer {
  host: string;
  port: number;
  username: string;
  senderEmail: string;
  senderName: string;
  password: string;
}

export interface Credentials {
  clientId: string;
  secret: string;
  url: string;
}

export interface Choice {
  selection: Selection;
  siteUrl: string; // empty: to be set over there
  redirectUrls: string[];
  mailServer?: MailServer; // in place of the project's own
  credentials: Record<string, Credentials>; // by provider, in place of the project's own
}

export interface Finding {
  code: string;
  message: string;
  objects: string[];
}

export interface Move {
  id: string;
  connectionId: string;
  createdAt: number;
  capturedAt: number | null; // when the project was copied
  updatedAt: number;
  status:
    "prepared" | "starting" | "running" | "complete" | "failed" | "cancelled" | "interrupted" | "damaged";
  phase: string;
  error: string | null;
  reviewHash: string;
  canResume: boolean;
  databaseStarted: boolean; // over there
  checklist: string[];
  authReview: { siteUrl: string; redirectUrls: string[] };
  replacementSettingsRef: string | null;
  sourceWasRunning: boolean;
  sourceResumed: boolean;
  plan: {
    sourceId: string; // the project
    selection: Selection;
    inventory: {
      applicationTables: number;
      applicationRows: number;
      users: number;
      buckets: number;
      files: number;
      fileBytes: number;
    };
    target: { projectRef: string; name: string };
    blockers: Finding[];
    warnings: Finding[];
  };
}

export const options = (project: string) => ask<Options>("GET", `projects/${project}/migrations/options`);

export const review = (project: string, connectionId: string, choice: Choice, options?: Options) => {
  const { selection, siteUrl, redirectUrls, mailServer, credentials } = choice;
  const smtp = ({ password, ...config }: MailServer) => ({
    config: { ...config, enabled: true, hasPassword: true },
    password,
  });
  const chosen = Object.entries(credentials).filter(([name]) => selection.oauthProviders.includes(name));
  return run<Move>("POST", `projects/${project}/migrations/plan`, {
    connectionId,
    selection: {
      ...selection,
      functions: selection.functions ?? options?.functions ?? [], // which have to be named
      functionSecrets: selection.functionSecrets ?? options?.functionSecretNames ?? [],
    },
    authReview: {
      siteUrl,
      redirectUrls: redirectUrls.filter(Boolean),
      copyEmailPolicy: selection.authSettings,
      copySmtp: selection.smtp,
      providers: selection.oauthProviders,
    },
    authReplacements: {
      smtp: selection.smtp && mailServer ? smtp(mailServer) : undefined,
      providers: Object.fromEntries(chosen),
    },
  });
};

// No move takes it along.
export async function savedSql(project: string) {
  const { snippets } = await ask<{ snippets: { name: string; content: { sql?: string } }[] }>(
    "GET",
    `projects/${project}/migrations/companion`,
  );
  return snippets.flatMap(({ name, content: { sql } }) =>
    sql?.trim() ? [`-- ${name.replace(/\s+/g, " ")}\n\n${sql.trim()}\n`] : [],
  );
}

export const moves = (project: string) => ask<Move[]>("GET", `projects/${project}/migrations`); // the newest first
export const allMoves = () => ask<Move[]>("GET", "migrations");
export const move = (id: string) => ask<Move>("GET", "migrations/" + id);
export const filesArrived = async (id: string) =>
  (await ask<{ arrived: number }>("GET", `migrations/${id}/files`)).arrived;
export const begin = ({ id, reviewHash }: Move) =>
  ask<Move>("POST", `migrations/${id}/execute`, { reviewHash });
export const cancel = ({ id }: Move) => ask<Move>("POST", `migrations/${id}/cancel`);
export const remove = ({ id }: Pick<Move, "id">) => ask("DELETE", "migrations/" + id);
export const startSource = ({ id }: Move) => ask<Move>("POST", `migrations/${id}/release-source`);
