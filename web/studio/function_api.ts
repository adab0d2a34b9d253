// Edge functions, as the application knows them, and what somebody is writing.
import { project } from "./place";
import { ask, shared } from "./tasks";

export const functions = `/api/admin/v1/projects/${project}/functions`;
const addon = "/api/admin/v1/functions/addon";

export interface SourceFile {
  name: string;
  content: string;
}

export interface EdgeFunction {
  slug: string;
  status: string; // REDEPLOY_REQUIRED
  verify_jwt: boolean;
  error?: string; // why it doesn't run
}

export interface Listing {
  settings: { enabled: boolean; revision: number; artifactId: string | null };
  ready: boolean; // they are on, and there is what they run on
  functions: EdgeFunction[];
}

export const readFunctions = () => ask<Listing>("GET", functions);

// --------------------------------------------------------------------------------- Long changes

const pause = (time: number) => new Promise((done) => setTimeout(done, time));

interface Operation {
  status: string;
  phase: string;
  error: string | null;
  errorCode?: string;
}

// Answers when the change has ended, and tells meanwhile what happens.
export async function change(
  method: string,
  path: string,
  body: unknown,
  tell?: (phase: string, operation: string) => void,
) {
  const { operationId } = await ask<{ operationId: string }>(method, path, body);
  while (true) {
    const { status, phase, error, errorCode } = await ask<Operation>(
      "GET",
      "/api/admin/v1/operations/" + operationId,
    );
    if (status === "complete") return;
    if (errorCode === "operation_cancelled") throw new Error(errorCode);
    if (status !== "pending" && status !== "running") throw new Error(error ?? "It didn’t work.");
    tell?.(phase, operationId);
    await pause(200);
  }
}

export const cancel = (operation: string) =>
  ask("POST", `/api/admin/v1/functions/operations/${operation}/cancel`);

// ------------------------------------------------------------------------------------- The add-on

export interface Addon {
  state: "not_installed" | "downloading" | "verifying" | "ready" | "failed" | "incompatible";
  engineSupported: boolean;
  artifactId: string; // "" where this build has none
  downloadBytes: number;
  operation: { id?: string; receivedBytes?: number; error?: string | null };
}

export const readAddon = () => ask<Addon>("GET", addon);
export const removeAddon = () => ask<Addon>("DELETE", addon);
export const cancelAddon = (operationId: string) => ask<Addon>("POST", addon + "/cancel", { operationId });

export async function installAddon(tell: (addon: Addon) => void) {
  await ask("POST", addon);
  while (true) {
    const now = await readAddon();
    tell(now);
    if (now.state === "ready") return;
    if (now.state !== "downloading" && now.state !== "verifying")
      throw new Error(now.operation.error ?? "The runtime wasn’t installed.");
    await pause(200);
  }
}

// ------------------------------------------------------------------------------------- Drafts

export interface Draft {
  name: string;
  files: SourceFile[];
  entrypoint: string;
  importMap?: string;
  verifyJwt: boolean;
  hash?: string; // of the version that it began with
  changed: boolean;
  opened: number; // tells one reading from the next
}

// In place of the name of one that isn't deployed yet: no function can be called so.
export const fresh = "new function";

const example = `Deno.serve(async (request) => {
  const { name = "world" } = await request.json().catch(() => ({}));
  return Response.json({ message: \`Hello \${name}!\` });
});
`;

// By name; what somebody has typed stays while he looks elsewhere.
export const drafts = shared<Record<string, Draft>>({});
export const keep = (key: string, draft: Draft | undefined) => {
  const { [key]: _, ...others } = drafts.get();
  drafts.set(draft ? { ...others, [key]: draft } : others);
};

// Leaving the page would lose them.
addEventListener("beforeunload", (event) => {
  if (Object.values(drafts.get()).some(({ changed }) => changed)) event.preventDefault();
});

interface Source {
  slug: string;
  files: SourceFile[];
  entrypoint_path: string;
  import_map_path?: string;
  verify_jwt: boolean;
  sourceHash: string;
}

let opened = 0;

// Reads the function unless somebody is at it, or wants it anew. What he types meanwhile stays.
export async function openDraft(key: string, anew = false) {
  const before = drafts.get()[key];
  if (before && !anew) return;
  if (key === fresh)
    return keep(key, {
      name: "",
      files: [{ name: "index.ts", content: example }],
      entrypoint: "index.ts",
      verifyJwt: true,
      changed: false,
      opened: ++opened,
    });
  const source = await ask<Source>("GET", `${functions}/${key}`);
  if (drafts.get()[key] !== before) return;
  keep(key, {
    name: source.slug,
    files: source.files,
    entrypoint: source.entrypoint_path,
    importMap: source.import_map_path,
    verifyJwt: source.verify_jwt,
    hash: source.sourceHash,
    changed: false,
    opened: ++opened,
  });
}

// Deploys what is written now. What is typed meanwhile waits for the next time.
export async function deploy(key: string, tell: (phase: string, operation: string) => void) {
  const draft = drafts.get()[key]!;
  const { name, files, entrypoint, importMap, verifyJwt, hash } = draft;
  const upload = {
    name,
    files,
    entrypoint_path: entrypoint,
    import_map_path: importMap,
    verify_jwt: verifyJwt,
    expectedSourceHash: hash,
  };
  await change("POST", functions, upload, tell);
  const { sourceHash } = await ask<Source>("GET", `${functions}/${name}`);
  const now = drafts.get()[key]!;
  if (key !== name) keep(key, undefined);
  keep(name, { ...now, name, hash: sourceHash, changed: now !== draft });
}
