// Changes that a user has typed and not saved. They lie over the settings as they are, so that
// what others save meanwhile shows through wherever the user typed nothing.
import type { Project, ProviderUpdate, UpdateProject } from "../../shared/backend/records";
import { draftOf, type Edits, type Value } from "../../shared/backend/store";
import { failures, type FailureName } from "../../shared/parts/failures";

const list = (value: Value) =>
  String(value)
    .trim()
    .split(/\s*\n\s*/)
    .filter(Boolean);

const megabyte = 1 << 20;

// All settings under the names of their edits. Secrets are never read back.
export function settingsOf({ auth, storage, ...project }: Project): Edits {
  const settings: Edits = {
    name: project.name,
    autoStart: project.autoStart,
    siteUrl: project.siteUrl,
    allowedOrigins: project.allowedOrigins.join("\n"),
    publicApiUrl: project.publicApiUrl ?? "",
    "storage.largest": String(storage.fileSizeLimit / megabyte),
    "storage.images": storage.features.imageTransformation.enabled,
    "storage.s3": storage.features.s3Protocol.enabled,
    confirmEmail: auth.confirmEmail,
    secureEmailChange: auth.secureEmailChange,
    redirectUrls: auth.redirectUrls.join("\n"),
    "smtp.enabled": auth.smtp.enabled,
    "smtp.host": auth.smtp.host,
    "smtp.port": String(auth.smtp.port),
    "smtp.username": auth.smtp.username,
    "smtp.senderEmail": auth.smtp.senderEmail,
    "smtp.senderName": auth.smtp.senderName,
  };
  for (const [name, provider] of Object.entries(auth.providers))
    for (const member of ["enabled", "clientId", "url"] as const)
      settings[`${name}.${member}`] = provider[member];
  return settings;
}

// Gives a form's part the setting of that name.
export type Bind = {
  text: (name: string) => {
    name: string;
    value: string;
    onChange: (value: string) => void;
    "aria-invalid": boolean;
  };
  truth: (name: string) => { name: string; checked: boolean; onChange: (checked: boolean) => void };
  touched: (group: string) => boolean;
};

// Without those that change nothing.
export const realEdits = (edits: Edits, settings: Edits): Edits =>
  Object.fromEntries(
    Object.entries(edits).filter(([name, value]) => value !== (settings[name] ?? emptyLike(value))),
  );

export const isEdited = (project: Project) =>
  Object.keys(realEdits(draftOf(project).typed, settingsOf(project))).length > 0;

export const withoutEdits = (edits: Edits, saved: Edits): Edits =>
  Object.fromEntries(Object.entries(edits).filter(([name, value]) => value !== saved[name]));

// Which of the changed settings a refusal can be about
const refusals: [names: RegExp, refusals: FailureName[]][] = [
  [/^siteUrl$/, ["site_url"]],
  [/^redirectUrls$/, ["too_many_redirect_urls"]],
  [/^(siteUrl|redirectUrls|.*\.url)$/, ["no_url", "inexact_url", "unclean_url"]],
  [/^publicApiUrl$/, ["public_url"]],
  [/^allowedOrigins$/, ["no_origin", "wrong_origin", "unclean_origin", "too_many_origins"]],
  [/^databasePassword$/, ["password_length", "password_characters"]],
  [/^smtp\.host$/, ["smtp_host", "unclean_smtp_host"]],
  [/^smtp\.port$/, ["smtp_port", "no_port"]],
  [/^smtp\.password$/, ["smtp_password"]],
  [/^smtp\.senderEmail$/, ["sender_address"]],
  [/^smtp\./, ["smtp_settings", "smtp_field"]],
  [/\.clientId$/, ["client_id"]],
  [/\.(clientId|secret|enabled)$/, ["provider_unfinished"]],
  [/\.url$/, ["realm_url_missing", "provider_url_fixed"]],
];
export function refusedIn(edits: Edits, failure: string) {
  const names = refusals.find(([, all]) => all.some((name) => failure.includes(failures[name])))?.[0];
  return Object.keys(edits).filter((name) => names?.test(name));
}

const emptyLike = (value: Value) => (typeof value === "string" ? "" : false);

// What a running project learns without a restart, and one that stands still by its next start.
const light = ["name", "autoStart", "allowedOrigins"];
export const needsRestart = (edits: Edits, { state }: Project) =>
  Object.keys(edits).some(
    (name) => !light.includes(name) && (state === "running" || !name.startsWith("storage.")),
  );

export function updateOf(edits: Edits, project: Project, expectedRevision: number): UpdateProject {
  const update: Record<string, unknown> = { expectedRevision };
  const auth: Record<string, unknown> = {},
    smtp: Record<string, unknown> = {};
  const providers: Record<string, ProviderUpdate> = {};
  const storage = structuredClone(project.storage);
  for (const [name, value] of Object.entries(edits)) {
    const [group = "", member] = name.split(".");
    if (name === "storage.largest") storage.fileSizeLimit = Math.round(Number(value) * megabyte);
    else if (name === "storage.images") storage.features.imageTransformation.enabled = value as boolean;
    else if (name === "storage.s3") storage.features.s3Protocol.enabled = value as boolean;
    else if (group === "smtp") smtp[member!] = member === "port" ? Number(value) : value;
    else if (member) {
      const { enabled = false, clientId = "", url = "" } = project.auth.providers[group] ?? {};
      providers[group] = { ...(providers[group] ?? { enabled, clientId, url }), [member]: value };
    } else if (name === "allowedOrigins") update[name] = list(value);
    else if (name === "redirectUrls") auth[name] = list(value);
    else if (name === "confirmEmail" || name === "secureEmailChange") auth[name] = value;
    else update[name] = value;
  }
  // A server that asks for no name asks for no password, either.
  if (smtp.username === "" && project.auth.smtp.hasPassword && !smtp.password) smtp.clearPassword = true;
  if (Object.keys(smtp).length) auth.smtp = smtp;
  if (Object.keys(providers).length) auth.providers = providers;
  if (Object.keys(auth).length) update.auth = auth;
  if (Object.keys(edits).some((name) => name.startsWith("storage."))) update.storage = storage;
  return update as unknown as UpdateProject;
}
