// Uses the Studio in a browser, with a real project behind it.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { after, before, test } from "node:test";
import { obstacles, startApplication } from "./test_application.mjs";

let browser, data, page, launchAddress, restart, stop;
before(async () => ({ browser, data, page, launchAddress, restart, stop } = await startApplication()));
after(() => stop?.());

const see = (text) =>
  page
    .getByText(text)
    .first()
    .waitFor()
    .catch(async ({ message }) => {
      throw new Error(`${message}\nThe page says:\n${await page.locator("body").innerText()}`);
    });
const press = (name) => page.getByRole("button", { name, exact: true }).click();
const open = (name) => page.getByRole("link", { name, exact: true }).click();
const field = (name) => page.getByRole("textbox", { name, exact: true });
const cell = (text) => page.getByRole("gridcell", { name: text, exact: true });
const gone = (locator) => locator.waitFor({ state: "detached" });
const clipboard = () => page.evaluate(() => navigator.clipboard.readText());

// Tells how many seconds the page has had a processor from now on.
async function stopwatch() {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration").value;
  };
}

// Runs it in the editor, and waits for what it says.
async function run(sql, answer) {
  await page.getByRole("textbox", { name: "SQL" }).fill(sql);
  await page.keyboard.press("Control+Enter");
  await see(answer);
}

test("a project's page leads to its first table", async () => {
  await page.goto(await launchAddress());
  await open("Create your first project");
  await page.getByLabel("Name").fill("Cinema");
  await press("Create project");
  await page.getByText("Running").waitFor({ timeout: 60_000 });
  await open("Open Studio");
  await open("SQL");
  await page.getByRole("textbox", { name: "SQL" }).fill("delete from films");
  await open("Tables");
  await press("Create a table");
  await page.keyboard.type("films");
  await page.getByLabel("New column").getByLabel("Name").fill("title");
  await page.keyboard.press("Enter"); // leads to the next one
  await page.keyboard.type("year");
  await page.getByLabel("year").getByLabel("Type").selectOption("integer");
  await press("Create table");
  await see("Only the service key can read and change these rows");
  await press("Allow access…");
  await page.getByLabel("Everyone can read, users can change their own rows").check();
  await press("Apply");
  await see("Everyone can read all rows. Signed-in users can change their own rows.");
  await open("Structure");
  await press("Add column");
  await page.keyboard.type("seen");
  await page.getByLabel("Type").selectOption("boolean");
  await page.keyboard.press("Enter");
  await gone(page.getByRole("dialog"));

  await press("New table");
  await press("Edit as SQL"); // in an editor of its own
  assert.match(
    await page.getByRole("textbox", { name: "SQL" }).innerText(),
    /id bigint generated always as identity,\s+primary key \(id\)/,
  );
  await run(
    "alter table films add director text default 'nobody'; create table plain (a int, b text);" +
      "insert into plain values (1, 'same'), (1, 'same')",
    "2 rows inserted in",
  );
  await open("delete from films");
  await press("Delete…");
  await press("Delete");
  await gone(page.getByRole("link", { name: "delete from films" }));
  await open("Tables");
  await open("films");
  await see("No rows");
});

test("rows are added, changed and deleted, and nobody's change is lost", async () => {
  await press("Insert row");
  await page.keyboard.type("M"); // the first value that the database doesn't make itself
  await field("year").fill("1931");
  await press("Insert");
  await cell("nobody").waitFor();

  await page.getByRole("grid").focus();
  for (const key of ["Control+Home", "ArrowDown", "ArrowRight", "Enter"]) await page.keyboard.press(key);
  await page.getByRole("dialog").waitFor();
  assert.equal(await page.evaluate(() => document.activeElement.value), "M");
  await page.keyboard.press("End");
  await page.keyboard.type("etropolis’s “end”");
  await field("director").fill(""); // an empty text, which isn't null
  await press("Set year to null");
  await page.keyboard.press("Control+Enter");
  await cell("Metropolis’s “end”").dblclick();
  assert.equal(await field("director").getAttribute("placeholder"), "empty string");
  assert.equal(await field("year").getAttribute("placeholder"), "null");

  // Meanwhile another page changes the same row.
  const other = await page.context().newPage();
  await other.goto(page.url().split("#")[0] + "#/tables/public/films");
  await other.getByRole("gridcell", { name: "Metropolis’s “end”" }).dblclick();
  await other.getByLabel("year").fill("1927");
  await other.getByRole("button", { name: "Save" }).click();
  await other.getByRole("gridcell", { name: "1927" }).waitFor();
  await other.close();
  await field("title").fill("lost");
  await press("Save");
  await see("changed or deleted elsewhere");
  await page.keyboard.press("Escape");
  await press("Keep editing");
  assert.equal(await field("title").inputValue(), "lost");
  await page.keyboard.press("Escape");
  await press("Discard");
  await press("Reload");
  await cell("1927").waitFor();

  // The project restarts under a row that is being edited, and can't take one of its values.
  await cell("1927").dblclick();
  await field("title").fill("M");
  await field("year").fill("soon");
  const administration = await page.context().newPage();
  await administration.goto(page.url().replace(/project\/(\w+).*/, "#/project/$1"));
  for (const name of ["Stop Cinema", "Start Cinema", "Stop Cinema"])
    await administration
      .getByRole("button", { name })
      .and(administration.locator("[aria-disabled=false]"))
      .click();
  await press("Start Cinema");
  await press("Save");
  await see("year: invalid input syntax");
  await field("year").fill("1931");
  await press("Save");
  await cell("1931").waitFor();
  await administration.close();

  // A table without a key, whose rows are the same.
  await open("plain");
  await cell("same").first().dblclick();
  await press("Delete row");
  await press("Delete");
  await see("1 row");
});

test("rows are found by filters and sorted", async () => {
  await open("SQL");
  await run(
    "insert into films (title, year) select 'Film ' || n, 1000 + n from generate_series(1, 1200) n",
    "1,200 rows inserted in",
  );
  await open("Tables");
  await open("films");
  await page.getByRole("columnheader", { name: "year" }).click();
  await page.getByRole("columnheader", { name: "year" }).click();
  await cell("Film 1200").waitFor();
  await press("Next rows");
  await see("Rows 501 to 1,000");
  await press("Filter");
  await page.getByLabel("Column").selectOption("title");
  await page.getByLabel("Comparison").selectOption("contains");
  await page.getByLabel("Value").fill("LM 77");
  await see("11 rows");
  await page.reload();
  await see("11 rows");
  await page.getByRole("grid").focus();
  for (const key of ["Control+Home", "Shift+ArrowDown", "Shift+ArrowDown", "Control+c"])
    await page.keyboard.press(key);
  assert.match(await clipboard(), /^id\ttitle\t.*(\r\n\d+\tFilm .*){3}\r\n$/);
  await page.getByRole("columnheader", { name: "year" }).click(); // other rows are chosen then
  await page
    .locator(".row", { has: cell("Film 77") })
    .and(page.locator('[aria-rowindex="2"]'))
    .waitFor();
  await press("Delete 3 rows…");
  await press("Delete");
  await see("8 rows");
  assert.deepEqual([await cell("Film 77").count(), await cell("Film 779").count()], [0, 1]);
  await cell("Film 779").dblclick();
  await field("title").fill("Elsewhere");
  await press("Save");
  await open("Show it"); // as the filter doesn't
  await cell("Elsewhere").waitFor();
  await page.goBack();
  await see("7 rows");
  await press("Remove filter");

  // A foreign key leads to its row, and the way back is open.
  await open("SQL");
  await run(
    "create table shows (hall text, film bigint references films);" +
      "insert into shows select repeat('wide ', 20), min(id) from films",
    "1 row inserted in",
  );
  await open("Tables"); // as it was left
  await open("shows");
  await cell("null")
    .or(page.getByRole("gridcell", { name: "wide" }))
    .first()
    .dblclick();
  await page.getByLabel("film", { exact: true }).fill("film 99"); // by its title
  await page.locator('option[label="Film 999"]').waitFor({ state: "attached" });
  await page.keyboard.press("Escape");
  await press("Discard");
  await open("Show it in films");
  await page.getByRole("heading", { name: "films" }).waitFor();
  await see("1 row");
  await page.goBack();
  await page.getByRole("heading", { name: "shows" }).waitFor();
});

test("SQL tells its faults in their place, and its results stay quick", async () => {
  await open("SQL");
  await run("select '😀';\nselect nowhere from films", "does not exist");
  assert.equal(await page.locator(".cm-lintRange-error").innerText(), "nowhere");

  await page.keyboard.press("Control+a");
  await page.keyboard.type("select 1 as first; -- not this: select nothing");
  await page.keyboard.press("Home");
  for (let i = 0; i < 17; i++) await page.keyboard.press("Shift+ArrowRight");
  await press("Run selection");
  await cell("1").waitFor();

  await run(
    "select 'x' as b, 5 as \"10\", null as n, 'a \"b\", c' as \"2\", '[1234567890123456789]'::json as j",
    "1 row",
  );
  await press("Copy as CSV");
  await see("Copied");
  assert.equal(await clipboard(), 'b,10,n,2,j\r\nx,5,,"a ""b"", c",[1234567890123456789]\r\n');

  await run("update films set year = 1", "changes every row in films");
  await press("Cancel");
  await run("select max(year) from films", "1 row");
  await cell("2200").waitFor();

  await run("select pg_sleep(20)", "Stop");
  await press("Stop");
  await page.getByRole("button", { name: "Run" }).waitFor();

  await run("select n, md5(n::text) from generate_series(1, 100000) n", "100,000 rows");
  const computed = await stopwatch();
  await page.getByRole("grid").focus();
  await page.keyboard.press("Control+End");
  await cell("100000").waitFor();
  await page.keyboard.press("Control+c");
  assert.equal(await clipboard(), createHash("md5").update("100000").digest("hex"));
  assert((await computed()) < 1.5);
  const saved = page.waitForEvent("download");
  await press("Save as CSV");
  assert.equal(readFileSync(await (await saved).path(), "utf8").split("\r\n").length, 100_002);
});

test("a saved query is there after a restart, and so is what wasn't saved", async () => {
  await run("select title from films", "rows in");
  await page.keyboard.press("Control+s");
  await page.getByLabel("Name").fill("All films");
  await page.getByLabel("Folder").fill("Reports");
  await press("Save");
  await page.getByRole("heading", { name: "All films" }).waitFor();
  await see("rows in"); // the result stays
  await press("New query");
  await page.getByRole("textbox", { name: "SQL" }).fill("select half");

  await restart();
  const other = await page.context().newPage();
  await other.goto(await launchAddress());
  await other.getByText("Cinema").waitFor();
  await other.close();
  await page.reload();
  const start = page.getByRole("button", { name: "Start Cinema" });
  const editor = page.getByRole("textbox", { name: "SQL" });
  await start.or(editor).first().waitFor();
  if (await start.count()) await start.click();
  await editor.waitFor({ timeout: 60_000 });
  assert.match(await editor.innerText(), /select half/);
  await page.getByText("Reports").click();
  await open("All films");
  await page.getByRole("heading", { name: "All films" }).waitFor();
  assert.match(await editor.innerText(), /select title from films/);
});

test("a migration is stopped, and applied in the end", async () => {
  await open("Migrations");
  const editor = page.getByRole("textbox", { name: "SQL of the new migration" });
  await editor.fill("create table halls (); select pg_sleep(20)");
  await press("Apply migration");
  await open("Users"); // it goes on meanwhile
  await open("Migrations");
  await press("Stop");
  await see("Stopped.");
  await see("None yet.");
  await editor.fill("create table halls ()");
  await press("Apply migration");
  await page.getByText("Untitled").click();
  assert.equal((await editor.innerText()).trim(), "");
  await see("create table halls ()"); // in its record
});

test("users are created, banned and deleted", async () => {
  await open("Users");
  await press("Create user");
  await page.getByLabel("Email").fill("ada@example.com");
  await page.getByLabel("Password").fill("a long password");
  await page.getByRole("dialog").getByRole("button", { name: "Create user" }).click();
  await press("ada@example.com");
  await press("Ban user");
  await see("Banned");
  await press("ada@example.com");
  await press("Delete user");
  await press("Delete");
  await see("No users yet.");

  await press("Invite…"); // without a mail server
  await page.getByLabel("Email").fill("grace@example.com");
  await press("Copy link");
  await see("Copied");
  assert.match(await clipboard(), /^http:.*type=invite/);
  await press("Close");
  await see("Invited");
});

test("files of any size are uploaded, linked to, moved and deleted", async () => {
  await open("Files");
  await press("Create a bucket");
  await page.getByLabel("Name").fill("our files");
  await page.getByRole("dialog").getByRole("button", { name: "Create bucket" }).click();
  const choose = (...files) => page.getByLabel("Upload files").setInputFiles(files);
  const file = (name, buffer) => ({ name, mimeType: "text/plain", buffer: Buffer.from(buffer) });
  await page.route("**/upload/resumable/*", (route) => route.abort(), { times: 1 }); // which is tried again
  await choose(file("a 1%.txt", "small"), file("large.txt", "0123456789".repeat(2_000_000)));
  await page.getByRole("button", { name: "large.txt", exact: true }).waitFor();
  await see("19.1 MB");
  await choose(file("a 1%.txt", "smaller"));
  await press("Replace it");
  await press("a 1%.txt");
  await see("smaller");
  await press("Copy link");
  await see("Copied");
  const stranger = await browser.newPage(); // without a session
  await stranger.goto(await clipboard());
  await stranger.getByText("smaller").waitFor();
  await stranger.close();

  await press("Close");
  await page.getByLabel("Select all").check();
  await press("Share…");
  await press("Copy links");
  await see("Copied");
  const links = (await clipboard()).split("\n");
  assert.deepEqual([links.length, await (await fetch(links[0])).text()], [2, "smaller"]);
  await press("Close");

  await press("a 1%.txt");
  await page.getByLabel("Name").fill("texts/b.txt");
  await press("Move");
  await open("texts");
  await press("b.txt");
  await see("smaller");
  await press("Close");
  await page.getByLabel("Folders above").getByRole("link", { name: "our files" }).click();
  await page.getByLabel("Select texts").check();
  await press("Delete…");
  await press("Delete “texts”");
  await gone(page.getByRole("link", { name: "texts" }));
});

test("functions are turned on, written, deployed and called", async () => {
  await open("Edge Functions");
  await press("Turn on edge functions");
  const name = page.getByLabel("Name", { exact: true });
  await name.waitFor({ timeout: 60_000 });
  await name.fill("hello");
  await press("Deploy");
  await page.getByRole("heading", { name: "hello" }).waitFor({ timeout: 60_000 });
  await press("Copy URL");
  await see("Copied");
  assert.match(await clipboard(), /^http:.*\/functions\/v1\/hello$/);
  await page.getByText("Try it").click();
  await press("Send");
  await see('{"message":"Hello Ada!"}');

  await page.getByRole("textbox", { name: "index.ts" }).fill("throw new Error('never mind')");
  await press("Deploy");
  await see("The log says why");
  await see("never mind");
  assert.match(await page.getByRole("log").innerText(), /never mind[^]*\n\s+at /);
  await press("Discard changes");
  await press("Send");
  await see('{"message":"Hello Ada!"}');

  // What a function answers is shown: it leads nobody on who is signed in here, and signs nobody out.
  await page.getByRole("textbox", { name: "index.ts" }).fill(`const headers = { location: "/api/admin/v1/session" };
Deno.serve(({ method }) => new Response("Who is there?", method == "PUT" ? { status: 401 } : { status: 307, headers }))`);
  await press("Deploy");
  await see("Deployed.");
  await page.getByLabel("Method").selectOption("DELETE");
  await press("Send");
  await see("It leads to /api/admin/v1/session");
  await page.getByLabel("Method").selectOption("PUT");
  await press("Send");
  await see(/^401 in/);
  await see("Who is there?");

  const source = `${data}/projects/*/studio/functions/*/user/index.ts`;
  execFileSync("bash", ["-c", `echo "// damaged" >> ${source}`]); // as the next start will notice
  await open("Secrets");
  await page.getByLabel("Name").fill("MAIL_KEY");
  await page.getByLabel("Value").fill("secret");
  await press("Save secret");
  await page.getByRole("button", { name: "Delete MAIL_KEY" }).waitFor({ timeout: 60_000 });
  await page.reload();
  await page
    .getByText("have to be deployed again")
    .locator("..")
    .getByRole("link", { name: "hello" })
    .click();
  await press("Deploy");
  await gone(page.getByText("have to be deployed again"));
});

test("every page fits a small screen and a dark desktop", async () => {
  await page.setViewportSize({ width: 320, height: 640 });
  await page.emulateMedia({ colorScheme: "dark" });
  const studio = page.url().split("#")[0];
  for (const place of ["", "/public/films", "/public/films/structure", "/public/shows"]
    .map((path) => "tables" + path)
    .concat(["sql", "sql/new", "migrations", "users", "files", "files/our%20files"])
    .concat(["functions/new%20function", "functions/hello", "functions/secrets", "functions/settings"])) {
    await page.goto(studio + "#/" + place);
    await page.getByRole("main").locator("a, button").filter({ visible: true }).first().waitFor();
    await page.locator("h1").first().waitFor({ state: "attached" }); // of what has to be read first
    const { width, back } = await page.evaluate(() => ({
      width: document.documentElement.scrollWidth,
      back: getComputedStyle(document.documentElement).backgroundColor,
    }));
    assert(width <= 320, `${place} is ${width} wide`);
    assert(Number(/\d+/.exec(back)[0]) < 64, `${place} has the background ${back}`);
    assert.deepEqual(await obstacles(page), [], place);
  }
});

test("every dialog can be used by everybody", async () => {
  const studio = page.url().split("#")[0];
  for (const [place, name] of [
    ["tables", "New table"],
    ["tables/public/films", "Change access…"],
    ["tables/public/films", "Insert row"],
    ["tables/public/films/structure", "Add column"],
    ["tables/public/films/structure", "Delete table…"],
    ["users", "Create user"],
    ["users", "Invite…"],
    ["users", "grace@example.com"],
    ["files", "New bucket"],
    ["files/our%20files", "large.txt"],
  ]) {
    await page.goto(studio + "#/" + place);
    await press(name);
    assert.deepEqual(await obstacles(page), [], `${place}: ${name}`);
    await page.keyboard.press("Escape");
  }
});
