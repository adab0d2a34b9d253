// Uses the administration pages in a browser, with the real application behind them and a runtime that starts
// in milliseconds.
import assert from "node:assert/strict";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { after, before, test } from "node:test";
import { call, startAssistant } from "./stand_in_assistant.mjs";
import { startPlatform } from "./stand_in_platform.mjs";
import { freePort, obstacles, startApplication } from "./test_application.mjs";

let browser, page, base, data, launchAddress, stop, platform;
before(async () => ({ browser, page, base, data, launchAddress, stop } = await startApplication()));
after(async () => {
  platform?.stop();
  await stop?.();
});

const see = (text) => page.getByText(text).first().waitFor();
const press = (name) => page.getByRole("button", { name, exact: true }).click();
const open = (name) => page.getByRole("link", { name, exact: true }).click();
const projects = () => page.evaluate(() => fetch("/api/admin/v1/projects").then((all) => all.json()));

test("a launch link signs in once, and leads nowhere else", async () => {
  await page.goto(base + "anything?x=1"); // which asks for a session
  await page.getByRole("heading", { name: "Sign in" }).waitFor();

  const address = await launchAddress();
  await page.goto(address);
  await see("No projects yet");
  assert.equal(page.url(), base + "#/");

  const stranger = await browser.newPage();
  await stranger.goto(address);
  await stranger.getByRole("heading", { name: "This link no longer works" }).waitFor();
  await stranger.close();

  for (const target of [
    "//example.com/",
    "/\\example.com/",
    "/\t/example.com",
    "https://example.com/",
    "/api/admin/v1/projects",
    "/projects",
  ]) {
    await page.goto(base + "sign-in?returnTo=" + encodeURIComponent(target));
    await page.waitForURL(target === "/projects" ? base + "projects" : base);
  }
});

test("a project is created and connected to without a mouse", async () => {
  await page.goto(base);
  await see("No projects yet");
  const focusOn = async (name) => {
    for (let i = 0; i < 30; ++i) {
      await page.keyboard.press("Tab");
      const focused = page.locator(":focus");
      if ((await focused.count()) && (await focused.ariaSnapshot()).includes(`"${name}"`)) return;
    }
    assert.fail("the keyboard doesn't reach " + name);
  };
  await focusOn("Create your first project");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "New project" }).waitFor();
  await page.keyboard.type("Shop");
  await page.keyboard.press("Enter");
  await see("Running");

  await focusOn("Stop Shop");
  await page.keyboard.press("Enter");
  await see("Stopped");
  await page.keyboard.press("Enter"); // the focus is still there
  await see("Running");

  await focusOn("Show Database Password");
  const secrets = page.locator("dl");
  assert.match(await secrets.first().innerText(), /••••/);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Hide Database Password" }).waitFor();
  const password = await page.locator("dd", { has: page.getByLabel("Hide Database Password") }).innerText();
  await focusOn("Copy Database Password");
  await page.keyboard.press("Enter");
  await see("Copied");
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), password.trim());

  await press("Copy the psql example");
  await page.waitForFunction(() => navigator.clipboard.readText().then((text) => text.startsWith("psql")));
  assert.match(
    await page.evaluate(() => navigator.clipboard.readText()),
    new RegExp(`postgres:${password.trim()}@127`),
  );
});

test("settings are saved, and what others saved meanwhile is kept", async () => {
  await open("Settings");
  await page.getByLabel("Site URL").fill("http://localhost:4000");
  const other = await page.context().newPage();
  await other.goto(page.url());
  await other.getByLabel("Name", { exact: true }).fill("Book shop");
  await other.getByRole("button", { name: "Save" }).click();
  await other.getByText("Saved.").waitFor();
  await other.close();

  await see("These settings have been changed elsewhere.");
  await press("Keep my changes");
  await press("Save");
  await see("Saved.");
  await page.reload();
  assert.equal(await page.getByLabel("Site URL").inputValue(), "http://localhost:4000");
  assert.equal(await page.getByLabel("Name", { exact: true }).inputValue(), "Book shop");

  await page.getByLabel("Add a provider").selectOption("GitHub");
  await page.getByLabel("Allow sign-in with GitHub").check();
  await page.getByLabel("Client ID").fill("our id");
  await page.getByLabel("Client secret").fill("our secret");
  await page.getByLabel("Largest file").fill("100");
  await page.getByLabel("Resized images").check();
  await press("Save");
  await see("Saved.");
  const [{ auth, storage }] = await projects();
  const features = { imageTransformation: { enabled: true }, s3Protocol: { enabled: false } };
  assert.deepEqual(storage, { fileSizeLimit: 100 << 20, features });
  assert.deepEqual(auth.providers, {
    github: { enabled: true, clientId: "our id", url: "", hasSecret: true },
  });

  await page.getByLabel("Site URL").fill("http://*");
  await press("Save");
  await see("Your changes weren’t saved.");
  await press("Discard");
});

test("the window's way to a project's Studio needs no other sign-in", async () => {
  const [{ id }] = await projects();
  const studio = await browser.newPage();
  await studio.goto(`${await launchAddress()}&selection=studio:${id}`);
  await studio.waitForURL(`${base}project/${id}`);
  await studio.close();
});

test("the way to the allowed origins leads into their field, which no bar covers", async () => {
  await page.setViewportSize({ width: 800, height: 400 });
  await open("Connect");
  await see("http://localhost:3000");
  await page.getByText("S3").waitFor({ state: "hidden" }); // which is off
  await open("Change allowed origins");
  const focusIsCovered = () =>
    page.evaluate(() => {
      const bar = document.querySelector(".bottom").getBoundingClientRect();
      const focused = document.activeElement.getBoundingClientRect();
      const elsewhere = document.activeElement.matches("body, .bottom *");
      return !elsewhere && focused.bottom > bar.top + 1 && focused.top < bar.bottom;
    });
  await page.waitForFunction(() => document.activeElement.name === "allowedOrigins");
  await page.keyboard.type("http://localhost:9000\n");
  await page.getByRole("button", { name: "Save" }).waitFor();
  for (let i = 0; i < 30; ++i) {
    assert(!(await focusIsCovered()), await page.evaluate(() => document.activeElement.outerHTML));
    await page.keyboard.press("Tab");
  }
  await page.getByLabel("Send email through an SMTP server").check();
  await press("Save"); // which leads to the server's empty field
  await page.waitForFunction(() => document.activeElement.name === "smtp.host");
  assert(!(await focusIsCovered()));
  await press("Discard");
  await page.setViewportSize({ width: 1280, height: 720 });
});

test("what somebody typed outlives the session", async () => {
  await page.getByLabel("Name", { exact: true }).fill("Library");
  await open("History");
  await open("Settings");
  await page.context().clearCookies();
  await see("Sign in again");
  const { pathname, hash } = new URL(page.url());
  await page.evaluate((address) => void (location.href = address), await launchAddress());
  await page.getByRole("button", { name: "Save" }).waitFor();
  assert.equal(await page.getByLabel("Name", { exact: true }).inputValue(), "Library");
  assert.equal(page.url(), new URL(pathname + hash, base).href);
  await press("Discard");
});

test("a failure is told in plain words", async () => {
  await press("Stop Book shop");
  await see("Stopped");
  const [{ dataDirectory }] = await projects();
  for (const [how, words] of [
    ["refuse", "A part of the project failed."],
    ["password", "The project’s database doesn’t let Kivo Desktop in."],
  ]) {
    writeFileSync(dataDirectory + "/misbehave", how);
    await press("Start Book shop");
    await see(words);
  }
  rmSync(dataDirectory + "/misbehave");
  await press("Start Book shop");
  await see("Running");
  await open("History");
  await see("Failed");
});

test("a backup comes to whoever has left its page, and waits there", async () => {
  await open("Backup");
  await page.getByLabel("Passphrase", { exact: true }).fill("a long passphrase");
  await page.getByLabel("Passphrase again").fill("a long passphrase");
  const slow = (route) => new Promise((go) => setTimeout(go, 3000)).then(() => route.continue());
  await page.route("**/admin/v1/projects", slow); // the list tells nothing of the restart then
  const saved = page.waitForEvent("download");
  await press("Back up");
  await open("Connect");
  await open("Backup");
  assert.match(readFileSync(await (await saved).path(), "latin1"), /^age-encryption/);
  await see("It should be among your downloads");
  await page.unrouteAll({ behavior: "ignoreErrors" });
  await see("Running");
  await page.reload(); // which forgets that
  const again = page.waitForEvent("download");
  await open("Download the backup");
  assert.match(readFileSync(await (await again).path(), "latin1"), /^age-encryption/);
  assert.match((await again).suggestedFilename(), /^Book shop \d{4}-\d\d-\d\d\.kivo-backup\.age$/);
});

test("metrics can be switched off whatever stands in their port", async () => {
  const project = page.url();
  await open("Preferences");
  const metrics = page.getByLabel("Serve metrics");
  await page.getByLabel("Port", { exact: true }).fill(String(await freePort()));
  let answer; // which comes after the next port has been typed
  const typed = new Promise((resolve) => (answer = resolve));
  await page.route("**/admin/v1/settings", (route) => typed.then(() => route.continue()), { times: 1 });
  await metrics.check();
  await see("/metrics");
  await page.getByLabel("Port", { exact: true }).fill("99999");
  const answered = page.waitForResponse("**/admin/v1/settings");
  answer();
  await answered;
  await press("Save");
  await see("Choose a port between 1 and 65535.");
  await metrics.uncheck();
  await page.waitForFunction(() =>
    fetch("/api/admin/v1/settings").then(async (answer) => !(await answer.json()).metrics.enabled),
  );
  await page.goto(project);
});

test("the list begins with what runs, and nothing moves while it is shown", async () => {
  const project = page.url();
  const names = async () => {
    await page.getByRole("heading", { name: "Projects" }).waitFor();
    return page.locator(".project a").allInnerTexts();
  };
  await page.goto(base + "#/new");
  await page.getByLabel("Name").fill("Gallery");
  await press("Create project");
  await see("Running");
  await page.goto(base + "#/");
  await press("Stop Book shop");
  await see("Stopped");
  assert.deepEqual(await names(), ["Book shop", "Gallery"]);
  await open("Gallery");
  await open("Projects");
  assert.deepEqual(await names(), ["Gallery", "Book shop"]);
  await open("Gallery");
  await open("Settings");
  await press("Delete project…");
  await page.getByLabel("to confirm").fill("Gallery");
  await press("Delete permanently");
  await page.getByRole("link", { name: "Gallery" }).waitFor({ state: "detached" });
  await page.goto(project);
});

test("an assistant is connected, with what somebody allows it, and disconnected", async () => {
  const project = page.url();
  await open("Assistants");
  await page.getByLabel("Port").fill(String(await freePort()));
  await press("Save");
  await page.getByRole("button", { name: "Save" }).waitFor({ state: "detached" });
  await press("Connect an assistant");
  await page.getByLabel("Name").fill("Ada");
  await page.getByLabel("Save and delete notebooks").uncheck();
  await press("Next");
  const url = (await page.getByLabel("the URL", { exact: true }).innerText()).trim();
  assert.deepEqual(await obstacles(page), []);

  const assistant = await startAssistant(url);
  const question = await page.context().newPage();
  await question.goto(assistant.ask);
  await question.getByRole("heading", { name: "Connect Ada?" }).waitFor();
  const asked = await question.getByRole("main").innerText();
  assert.match(asked, /Ada’s program/);
  assert.match(asked, /read the logs/);
  assert.doesNotMatch(asked, /save and delete notebooks|change and delete/);
  await question.getByRole("button", { name: "Allow", exact: true }).click();
  await question.getByText("Back in the program").waitFor();
  const token = await assistant.connect(question.url());
  await question.close();

  await see("Ada is connected");
  const answer = await call(url, token, "list_tables", { schemas: ["public"] });
  assert.equal(answer.error, undefined);
  await see("Last used this minute");
  await press("Disconnect Ada");
  await see("No assistant is connected");
  await assert.rejects(call(url, token, "list_tables", { schemas: ["public"] }));

  await press("Connect an assistant"); // one that opens no pages
  await page.getByLabel("Name").fill("Bob");
  await press("Next");
  await page.getByText("It doesn’t open a page").click();
  await press("Create a key");
  const settings = page.getByRole("figure");
  await see("Copy them now");
  assert.equal(await settings.count(), 1);
  const { kivo } = JSON.parse(await settings.innerText()).mcpServers;
  const key = kivo.headers.Authorization.replace("Bearer ", "");
  assert.equal((await call(kivo.url, key, "list_tables", { schemas: ["public"] })).error, undefined);
  await see("Bob is connected");
  await press("Disconnect Bob");
  await page.goto(project);
});

test("a secret that an assistant asks for passes it by", async () => {
  let stored = null;
  await page.route("**/api/admin/v1/mcp/secrets/this-one", async (route) => {
    if (route.request().method() === "GET")
      return route.fulfill({
        json: { name: "MAIL_KEY", projectName: "Book shop", completed: stored !== null },
      });
    stored = route.request().postDataJSON();
    await route.fulfill({ status: 204 });
  });
  const project = page.url();
  await page.goto(base + "recovery?mcpSecret=this-one");
  await page.getByRole("heading", { name: "A secret for Book shop" }).waitFor();
  await page.getByLabel("MAIL_KEY").fill("between us");
  await press("Save");
  await see("The secret is saved");
  assert.deepEqual(stored, { value: "between us" });
  await page.goto(project);
});

test("a project finds its place on the hosted platform, and what it can’t use is told", async () => {
  const project = page.url();
  await page.getByRole("heading", { name: "Book shop" }).waitFor();
  assert.equal(await page.getByRole("link", { name: "Move", exact: true }).count(), 0); // to a platform nobody knows
  platform = await startPlatform(data);
  await page.reload();
  await open("Move");

  let answer = platform.decline;
  await page.context().route("https://127.0.0.1/**", (route) => {
    answer(route.request().url());
    return route.fulfill({ body: "Go back to Kivo Desktop." });
  });
  await press("Sign in to Voveraze");
  await see("The sign-in was declined");
  await page.bringToFront(); // browsers slow down what lies behind another tab
  answer = () => {};
  await press("Sign in to Voveraze");
  await see("in another tab");
  await page.bringToFront();
  await page.reload(); // which forgets the page's address, not the sign-in
  await see("in another tab");
  platform.signIn();
  await page.getByLabel("Region").selectOption("Frankfurt (eu-1)");
  assert(!(await page.getByLabel("Region").innerText()).includes("us-2")); // which is full
  await press("Create project");
  await see("A new project on Voveraze"); // nobody has agreed to the price
  await page.getByLabel("I know what").check();
  await press("Create project");
  await see("is being created");
  await open("Connect");
  await open("Move");
  await see("is ready");
  await press("Copy database password");
  const { db_pass } = platform.asked.find(({ call }) => call === "POST /v1/projects").body;
  await page.waitForFunction(
    (text) => navigator.clipboard.readText().then((copied) => copied === text),
    db_pass,
  );

  platform.fail["GET /organizations"] = 500;
  await open("Preferences");
  await see("or has trouble itself");
  platform.fail = {};
  await press("Try again");
  await see("Team");
  platform.tokens.length = 0; // which the platform has forgotten
  await open("Assistants");
  await open("Preferences");
  await see("Your access to Voveraze has ended");
  answer = platform.signIn;
  await press("Sign in again");
  await see("Team");
  await page.bringToFront();
  assert.equal(await page.getByRole("button", { name: "Sign out of Team" }).count(), 1);
  await page.goto(project);
});

test("a project is moved once nothing stands in the way", async () => {
  const project = page.url();
  const message = "Rows in these tables belong to users, so the users have to move, too.";
  const blocker = { code: "users_required", message, objects: ["public.orders: by"] };
  const move = {
    id: "2",
    status: "prepared",
    phase: "review",
    reviewHash: "3",
    checklist: ["Test it."],
    updatedAt: 1,
  };
  move.authReview = { siteUrl: "", redirectUrls: [] };
  move.plan = { target: { name: "New shop" }, blockers: [blocker], warnings: [] };
  move.plan.inventory = {
    applicationTables: 2,
    applicationRows: 5,
    users: 1,
    buckets: 1,
    files: 4,
    fileBytes: 10,
  };
  let asked;
  const answers = {
    "GET migrations/options": () => ({
      tables: ["orders", "customers"].map((name) => ({ schema: "public", name })),
      buckets: [{ id: "b", name: "b" }],
      providers: ["github"],
      supportedProviders: ["github", "zoom"],
      smtpConfigured: false,
      functions: ["hello"],
      functionSecretNames: ["KEY"],
    }),
    "POST plan": (body) => {
      asked = body;
      move.plan.selection = body.selection;
      return { operationId: "4" };
    },
    "GET operations/4": () => ({ status: "complete", result: move }),
    "GET migrations/2": () => move,
    "GET migrations/2/files": () => ({ arrived: 3 }),
    "GET migrations": () => (asked ? [move] : []),
    "POST execute": () => ({ ...move, status: "starting" }),
    "POST cancel": () => move,
  };
  const answer = (route) => {
    const call = route.request().method() + " " + route.request().url();
    const known = Object.keys(answers).find((name) => {
      const [method, path] = name.split(" ");
      return call.startsWith(method) && call.endsWith("/" + path);
    });
    return known ? route.fulfill({ json: answers[known](route.request().postDataJSON()) }) : route.continue();
  };
  await page.route("**/api/admin/v1/**", answer);
  await open("Move");
  await press("Continue");
  await see("Start the project first.");
  await press("Start Book shop");
  await page.getByText("All tables").click();
  await page.getByLabel("public.customers").uncheck();
  await page.getByLabel("Users").uncheck();
  await page.getByLabel("Add a provider").selectOption("Zoom");
  await press("Review");
  assert.equal(asked, undefined); // Zoom needs credentials
  await page.getByLabel("Client ID").fill("id");
  await page.getByLabel("Client secret").fill("secret");
  await press("Review");
  await see("so the users have to move, too");
  assert.deepEqual(asked.selection.dataTables, [{ schema: "public", name: "orders" }]);
  assert.deepEqual([asked.selection.functions, asked.selection.functionSecrets], [["hello"], ["KEY"]]);
  assert.deepEqual(asked.authReview.providers, ["zoom"]);
  const options = answers["GET migrations/options"]();
  answers["GET migrations/options"] = () => ({ ...options, functions: [] }); // it was deleted
  await press("Change");
  await press("Review");
  await see("so the users have to move, too");
  assert.deepEqual(asked.selection.functions, []);
  move.plan.blockers = [];
  await press("Change");
  await page.getByLabel("The files in them").uncheck();
  await press("Cancel");
  await press("Include the users");
  await see("Ready to move to");
  assert.deepEqual([asked.selection.users, asked.selection.files], [true, true]);
  assert.deepEqual(asked.authReplacements.providers, { zoom: { clientId: "id", secret: "secret", url: "" } });

  Object.assign(move, { status: "running", phase: "files", capturedAt: 1e16 });
  await press("Move now");
  await see("3 of 4");
  await page.reload();
  await see("3 of 4");
  Object.assign(move, {
    status: "failed",
    error: "Voveraze access token expired or invalid",
    canResume: true,
  });
  await see("Your access to Voveraze has ended");
  let renewed;
  answers["POST connections"] = (body) => ((renewed = body), { id: "1" });
  move.plan.target.projectRef = platform.projects[0].id;
  await page.reload();
  await press("Use Team");
  move.status = "complete";
  await see("Test it.");
  assert.equal(renewed.databaseUrl, ""); // it stays
  answers["DELETE migrations/2"] = () => ((answers["GET migrations"] = () => []), { removed: true });
  await press("Remove");
  await page.getByText("Test it.").waitFor({ state: "detached" });
  Object.assign(move, { status: "prepared", plan: { ...move.plan, warnings: null } });
  answers["GET migrations"] = () => [move];
  await page.reload();
  await see("This can’t be shown.");
  await open("Connect");
  await see("Anonymous key");
  await page.unroute("**/api/admin/v1/**", answer);
  await page.goto(project);
});

test("every page fits a small screen and a dark desktop", async () => {
  await page.setViewportSize({ width: 320, height: 640 });
  await page.emulateMedia({ colorScheme: "dark" });
  const project = page.url().split("/").slice(0, -1).join("/");
  for (const address of [
    base,
    base + "#/new",
    base + "#/application",
    base + "#/assistants",
    project,
    project + "/move",
    project + "/settings",
    project + "/delete",
  ]) {
    await page.goto(address);
    await page.getByRole("heading", { level: 1 }).waitFor();
    const { width, back } = await page.evaluate(() => ({
      width: document.documentElement.scrollWidth,
      back: getComputedStyle(document.documentElement).backgroundColor,
    }));
    assert(width <= 320, `${address} is ${width} wide`);
    assert(Number(/\d+/.exec(back)[0]) < 64, `${address} has the background ${back}`);
    assert.deepEqual(await obstacles(page), [], address);
  }
});

test("a project is deleted by whoever types its name", async () => {
  const remove = page.getByRole("button", { name: "Delete permanently" });
  assert(await remove.isDisabled());
  await page.getByLabel("to confirm").fill("Book shop");
  await remove.click();
  await see("No projects yet");
});

test("the same pages serve the application's own window", async () => {
  const own = await browser.newPage();
  await own.addInitScript(() => {
    const postMessage = async (text) => {
      if (JSON.parse(text).command !== "list_projects") throw new Error("unexpected: " + text);
      if (!window.started) throw new Error("Starting the local runtime…");
      return "[]";
    };
    window.webkit = { messageHandlers: { call: { postMessage } } };
  });
  await own.goto(base);
  await own.getByText("Starting the local runtime…").waitFor();
  await own.evaluate(() => (window.started = true));
  await own.getByText("No projects yet").waitFor();

  const say = (name, detail) =>
    own.evaluate(([name, detail]) => dispatchEvent(new CustomEvent(name, { detail })), [name, detail]);
  await say("select-project", "new");
  await own.getByRole("heading", { name: "New project" }).waitFor();
  await say("operation-error", "No room left");
  await own.getByRole("alert").getByText("No room left").waitFor();
});
