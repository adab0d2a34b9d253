// The real application for tests of its pages, with data of its own, and a browser that has a session there.
// The environment names both programs: KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME.
import assert from "node:assert/strict";
import { execFile, execFileSync, spawn } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { promisify } from "node:util";
import { chromium } from "playwright-core";

// One that the system lends to no other program meanwhile.
export async function freePort() {
  for (;;) {
    const port = randomInt(10_000, 32_768);
    const server = createServer().listen(port, "127.0.0.1");
    const free = await once(server, "listening").catch(() => false);
    if (free) await new Promise((resolve) => server.close(resolve));
    if (free) return port;
  }
}

const axe = readFileSync(new URL("node_modules/axe-core/axe.min.js", import.meta.url), "utf8");

// What keeps people from using the page as it is now, by sight, by keyboard or by ear: on a desk and on a
// phone, in both themes. Leaves it in the dark one.
export async function obstacles(page) {
  const found = [];
  const before = page.viewportSize();
  await page.evaluate(axe + "; 0");
  for (const width of [1440, 390])
    for (const colorScheme of ["light", "dark"]) {
      await page.setViewportSize({ width, height: 900 });
      await page.emulateMedia({ colorScheme });
      const reach = await page.evaluate(() => document.documentElement.scrollWidth);
      if (reach > width) found.push(`${width} wide: the page reaches to ${reach}`);
      const { violations } = await page.evaluate(() => axe.run({ resultTypes: ["violations"] }));
      for (const { help, nodes } of violations)
        found.push(`${width} wide, ${colorScheme}: ${help}: ${nodes[0].html}`);
    }
  await page.setViewportSize(before);
  return found;
}

export async function startApplication() {
  const folder = mkdtempSync(tmpdir() + "/kivo-pages-");
  mkdirSync(folder + "/run", { mode: 0o700 });
  const environment = {
    PATH: process.env.PATH,
    HOME: folder,
    XDG_RUNTIME_DIR: folder + "/run",
    DBUS_SESSION_BUS_ADDRESS: "disabled:",
    KIVO_DESKTOP_DATA_DIR: folder + "/data",
    KIVO_DESKTOP_RUNTIME: process.env.KIVO_DESKTOP_RUNTIME,
  };
  const choosePorts = async () => {
    environment.KIVO_DESKTOP_ADMIN_PORT = String(await freePort());
    environment.KIVO_DESKTOP_API_PORT = String(await freePort());
  };
  let program, browser;

  const start = async () => {
    program = spawn(process.env.KIVO_DESKTOP, { env: environment, stdio: ["ignore", "pipe", "inherit"] });
    let printed = "";
    for await (const text of program.stdout.iterator({ destroyOnReturn: false }))
      if ((printed += text).includes("#launch=")) break;
    program.stdout.resume();
    return /http:\S+\//.exec(printed)[0];
  };
  const end = async () => {
    if (program?.exitCode !== null) return;
    program.kill();
    await new Promise((resolve) => program.once("exit", resolve));
  };
  const stop = async () => {
    await browser?.close();
    await end();
    rmSync(folder, { recursive: true });
  };

  try {
    await choosePorts();
    const base = await start().catch(() => choosePorts().then(start)); // somebody else was quicker
    browser = await chromium.launch({
      executablePath: execFileSync("which", ["chromium"], { encoding: "utf8" }).trim(),
      args: ["--no-sandbox"], // which root can't have
    });
    const context = await browser.newContext({ permissions: ["clipboard-read", "clipboard-write"] });
    const page = await context.newPage();
    page.setDefaultTimeout(60_000);
    page.on("request", (request) =>
      assert(
        /^(blob|data):/.test(request.url()) || request.url().startsWith(base),
        "asked elsewhere: " + request.url(),
      ),
    );
    page.on("pageerror", (error) => assert.fail(error));
    return {
      base,
      data: folder + "/data",
      browser,
      page,
      stop,
      restart: async () => (await end(), await start()),
      // Starting the application again gives a fresh address.
      launchAddress: async () =>
        (await promisify(execFile)(process.env.KIVO_DESKTOP, [], { env: environment })).stdout.trim(),
    };
  } catch (error) {
    await stop();
    throw error;
  }
}
