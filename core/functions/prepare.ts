// Runs only in a private, disposable preparation machine, which the host destroys before it activates a
// deployment. It brings what a function imports, and never evaluates the function.
// @ts-nocheck
const root = "/app", cache = ".kivo-deps";
const mostBytes = 64 << 20, mostFiles = 8192, largestFile = 16 << 20;
const entries = [], leftOut = [];
let bytes = 0, largest = { size: 0 };

const measure = async (path) => {
  const content = await Deno.readFile(`${root}/${path}`);
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", content));
  return { path, bytes: content.length, sha256: digest.toHex() };
};

// A registry's notes on all versions of a package, which lie beside those. They may be larger than all else,
// and once the lock file is written nobody reads them.
const isRegistrysNotes = (path) => /^[.]kivo-deps[/]npm[/].*[/]registry[.]json$/.test(path);

// Packages bring files that a function can do without, such as a quicker way for other systems.
const isNative = (name) => /\.(node|so|dylib)(\.\d+)*$/.test(name);

const nameOf = (path) => path.replace(/^[.]kivo-deps[/]npm[/][^/]+[/]/, "");
const inMegabytes = (size) => `${Math.ceil(size / 1e6)} MB`;

const collect = async (folder, inPackage = false) => {
  const files = await Array.fromAsync(Deno.readDir(`${root}/${folder}`));
  inPackage ||= files.some(({ name }) => name == "package.json");
  for (const { name, isDirectory, isFile, isSymlink } of files) {
    const path = `${folder}/${name}`;
    if (path == `${cache}/node_compat_bin`) continue; // made anew where it's missing
    if (!inPackage && isRegistrysNotes(path)) continue;
    if (isSymlink) throw new Error(`Dependency symlink: ${path} -> ${await Deno.readLink(`${root}/${path}`)}`);
    if (isDirectory) {
      await collect(path, inPackage);
      continue;
    }
    if (!isFile) throw new Error("Unsupported dependency file");
    const { size } = await Deno.stat(`${root}/${path}`);
    if (isNative(name) || size > largestFile) {
      leftOut.push(`${nameOf(path)} (${isNative(name) ? "native" : inMegabytes(size)})`);
      continue;
    }
    if (size > largest.size) largest = { path, size };
    bytes += size;
    if (bytes > mostBytes || entries.length >= mostFiles)
      throw new Error(
        `Dependency cache exceeds 64 MiB / 8192 files; the largest is ${nameOf(largest.path)} (${inMegabytes(largest.size)})`,
      );
    entries.push(await measure(path));
  }
};

const refuse = (error) => Response.json({ error }, { status: 422 });

// What is wrong with the function's own text, and where, if that is what keeps it from being prepared.
const mistake = (output) => {
  const [, error] = /^error: (SyntaxError: .*)$/m.exec(output) ?? [], [, place] = /^ +at (.*)$/m.exec(output) ?? [];
  return error && `${error} at ${place}`.replace(`file://${root}/user/`, "");
};

const prepare = async () => {
  const { entrypoint } = JSON.parse(await Deno.readTextFile(`${root}/preparation.json`));
  const { code, stderr } = await new Deno.Command(Deno.execPath(), {
    args: ["cache", "--quiet", "--allow-import", `--config=${root}/deno.json`, `--lock=${root}/deno.lock`, `${root}/user/${entrypoint}`],
    env: { DENO_DIR: `${root}/${cache}`, NO_COLOR: "1" },
    stdout: "null",
    stderr: "piped",
  }).output();
  if (code != 0) {
    const output = new TextDecoder().decode(stderr).slice(0, 8000);
    console.error(output);
    const reason = mistake(output);
    if (reason) return refuse(reason);
    console.error(`Dependency preparation failed (Deno exit ${code}). Check import paths, pinned versions and network availability.`);
    return refuse(); // the log has the reason
  }
  await Deno.mkdir(`${root}/${cache}`, { recursive: true });
  await collect(cache);
  if (leftOut.length)
    console.error(`Left out, as functions can't use native files and those over 16 MB: ${leftOut.slice(0, 20).join(", ")}`);
  try {
    entries.push(await measure("deno.lock"));
  } catch (error) {
    if (!(error instanceof Deno.errors.NotFound)) throw error;
  }
  return Response.json({ format: 1, entries, bytes });
};

let prepared;
export default {
  async fetch(request) {
    const { pathname } = new URL(request.url);
    if (pathname == "/prepare") {
      prepared ??= prepare().catch((error) => {
        console.error(error);
        return refuse(String(error.message ?? error));
      });
      return (await prepared).clone();
    }
    const entry = entries[/^\/file\/(\d+)$/.exec(pathname)?.[1]];
    if (!entry) return new Response(null, { status: 404 });
    return new Response((await Deno.open(`${root}/${entry.path}`)).readable);
  },
};
