// Moves a real project in the pages. tests/hosted/stand_in.py runs this beside a hosted platform of its own.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { cpSync } from "node:fs";
import { after, before, test } from "node:test";
import { startApplication } from "./test_application.mjs";

let page, base, data, launchAddress, restart, stop;
before(async () => ({ page, base, data, launchAddress, restart, stop } = await startApplication()));
after(() => stop?.());

const see = (text) => page.getByText(text).first().waitFor();
const press = (name) => page.getByRole("button", { name, exact: true }).click();
const open = (name) => page.getByRole("link", { name, exact: true }).click();
const copied = () => page.locator(".stages .complete", { hasText: "Copy this project" }).waitFor();

test("a project moves, stops halfway, and goes on after the application has ended", async () => {
  cpSync(process.env.HOSTED_SETTINGS, data + "/administration/hosted", { recursive: true });
  page.setDefaultTimeout(60_000);
  // The browser doesn't trust the stand-in's certificate, but we do.
  await page.context().route("https://*.hosted.test/**", async (route) => {
    const answer = await fetch(route.request().url());
    await route.fulfill({ body: await answer.text(), contentType: "text/html" });
  });
  await page.goto(await launchAddress());
  await open("Create your first project");
  await page.getByLabel("Name").fill("Shop");
  await press("Create project");
  await see("Running");
  await press("Copy Database URL");
  const address = await page.evaluate(async () => {
    while (!(await navigator.clipboard.readText()).startsWith("postgresql:")) await new Promise(setTimeout);
    return navigator.clipboard.readText();
  });
  const user = "6f9619ff-8b86-d011-b42d-00cf4fc964ff";
  const sql = `create table notes (author uuid references auth.users);
    insert into auth.users (id) values ('${user}'); insert into notes values ('${user}')`;
  execFileSync("psql", ["-qX", "-v", "ON_ERROR_STOP=1", address, "-c", sql]);

  await open("Move");
  await press("Sign in to Voveraze");
  await page.getByLabel("Region").waitFor();
  await page.bringToFront(); // browsers slow down what lies behind another tab
  await page.getByLabel("Region").selectOption("near");
  await page.getByLabel("I know what").check();
  await press("Create project");
  await press("Continue");
  await page.getByLabel("Users", { exact: true }).uncheck();
  await page.getByLabel("Leave it stopped").check();
  await press("Review");
  await press("Include the users");
  await press("Move now");
  await copied();
  // With the keyboard: whatever changes above the button could move it out of a click
  await page.getByRole("button", { name: "Cancel the move" }).press("Enter");
  const ends = page.getByRole("heading", { name: /was cancelled|wasn’t finished|is complete/ });
  assert.match(await ends.innerText(), /was cancelled/);
  await press("Start it again");
  await see("Running");

  await press("Resume");
  await copied();
  await restart();
  await page.goto(await launchAddress()); // which leads back to this page
  await see("Kivo Desktop was closed");
  await press("Resume");
  await see("is complete");
  await open("History");
  await page.locator(".history li", { hasText: /^Move/ }).getByText("Done").waitFor();
  await open("Move");
  await see("is complete");
  assert.equal(await page.getByRole("button", { name: "Remove", exact: true }).count(), 1);
  await press("Remove");
  await see("Start the project first."); // for the next one
});
