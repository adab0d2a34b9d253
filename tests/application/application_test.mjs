// A small application that lives on a project, as its users see it in their browsers. index.html is all there is of it.
// The environment names both programs: KIVO_DESKTOP and KIVO_DESKTOP_RUNTIME.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { startApplication } from "../../web/test_application.mjs";

const file = (path) => fileURLToPath(new URL(path, import.meta.url));
const database = `
  create table posts (
    id bigint generated always as identity primary key,
    owner uuid not null default auth.uid(),
    text text not null,
    picture text,
    secret boolean not null
  );
  alter table posts enable row level security;
  create policy "all but secrets" on posts for select to authenticated using (not secret or owner = auth.uid());
  create policy "in one's own name" on posts for insert to authenticated with check (owner = auth.uid());
  alter publication voveraze_realtime add table posts;

  insert into storage.buckets (id, name, allowed_mime_types) values ('pictures', 'pictures', '{image/*}');
  create policy "see pictures" on storage.objects for select to authenticated using (bucket_id = 'pictures');
  create policy "in one's own folder" on storage.objects for insert to authenticated
    with check (bucket_id = 'pictures' and (storage.foldername(name))[1] = auth.uid()::text);`;

let application, server, site, project;
before(async () => {
  server = createServer((request, response) => {
    const page = request.url === "/";
    response.setHeader("Content-Type", page ? "text/html" : "application/json");
    response.end(page ? readFileSync(file("index.html")) : JSON.stringify({ url: project.apiUrl, key: project.anonKey }));
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  site = "http://127.0.0.1:" + server.address().port;

  application = await startApplication();
  const origin = application.base.slice(0, -1);
  let session = {};
  const ask = async (method, path, body) => {
    const answer = await fetch(origin + "/api/admin/v1/" + path, {
      method,
      headers: { origin, "content-type": "application/json", ...session },
      body: JSON.stringify(body),
    });
    const value = await answer.json();
    assert(answer.ok, JSON.stringify(value));
    if (path === "login")
      session = { cookie: answer.headers.get("set-cookie").split(";")[0], "x-kivo-csrf": value.csrf };
    return value;
  };
  await ask("POST", "login", { launchToken: (await application.launchAddress()).split("#launch=")[1] });
  const asked = { name: "News", databasePassword: "a database password", siteUrl: site, allowedOrigins: [site] };
  const { operationId } = await ask("POST", "projects", asked);
  let operation;
  do {
    await new Promise((resolve) => setTimeout(resolve, 50));
    operation = await ask("GET", "operations/" + operationId);
  } while (["pending", "running"].includes(operation.status));
  assert.equal(operation.status, "complete", operation.error);
  project = await ask("POST", `projects/${operation.result.id}/credentials/reveal`);
  execFileSync("psql", ["-qX", "-v", "ON_ERROR_STOP=1", project.databaseUrl], { input: database });
});
after(async () => {
  server?.close();
  await application?.stop();
});

// Somebody with a browser of their own.
async function arrive(email, how) {
  const page = await (await application.browser.newContext()).newPage();
  page.setDefaultTimeout(30_000);
  page.on("pageerror", (error) => assert.fail(error));
  await page.goto(site);
  await enter(page, email, how);
  return page;
}
async function enter(page, email, how) {
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill("a long password");
  await page.getByRole("button", { name: how }).click();
  await page.getByText("Changes are told from here on").waitFor();
}
async function post(page, text, more = async () => {}) {
  await page.getByLabel("Text").fill(text);
  await more();
  await page.getByRole("button", { name: "Post" }).click();
  await page.getByRole("listitem").filter({ hasText: text }).waitFor();
}
const texts = (page) => page.getByRole("listitem").allInnerTexts();

test("people share pictures at once, and keep secrets", async () => {
  const ann = await arrive("ann@example.com", "Sign up"),
    ben = await arrive("ben@example.com", "Sign up");
  const garden = { name: "garden.png", mimeType: "image/png", buffer: readFileSync(file("../../web/picture.png")) };
  await post(ann, "My garden", () => ann.getByLabel("Picture").setInputFiles(garden));
  const picture = ben.getByRole("img", { name: "My garden" });
  await picture.waitFor();
  await ben.waitForFunction(() => document.querySelector("img").naturalWidth > 0);

  await post(ann, "Dear diary", () => ann.getByLabel("Only for me").check());
  await post(ann, "Good night");
  await ben.getByText("Good night").waitFor();
  assert.deepEqual(await texts(ben), ["My garden", "Good night"]);
  await ben.reload(); // which renews the session
  await ben.getByText("Good night").waitFor();
  assert.deepEqual(await texts(ben), ["My garden", "Good night"]);

  await ann.getByRole("button", { name: "Sign out" }).click();
  await enter(ann, "ann@example.com", "Sign in");
  await ann.getByText("Good night").waitFor();
  assert.deepEqual(await texts(ann), ["My garden", "Dear diary", "Good night"]);
});

test("what isn't allowed is refused, and says so", async () => {
  const eve = await arrive("eve@example.com", "Sign up");
  await eve.getByLabel("Picture").setInputFiles({ name: "x", mimeType: "text/html", buffer: Buffer.from("<script>") });
  await eve.getByRole("button", { name: "Post" }).click();
  await eve.getByText("The bucket doesn't take this type of file").waitFor();

  const stranger = await fetch(project.apiUrl + "/rest/v1/posts", { headers: { apikey: project.anonKey } });
  assert.deepEqual(await stranger.json(), []);
  const taken = await (await application.browser.newContext()).newPage();
  await taken.goto(site);
  await taken.getByLabel("Email").fill("eve@example.com");
  await taken.getByLabel("Password").fill("another password");
  await taken.getByRole("button", { name: "Sign in" }).click();
  await taken.getByText("Wrong address or password").waitFor();
});
