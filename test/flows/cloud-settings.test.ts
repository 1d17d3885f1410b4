/*
 * Walks through the settings dialogs in browser pages, with a team cloud whose answers the tests
 * choose. `openSite` builds the setting in a fixed order: sandbox, project, cloud, optional
 * connection, then the server. The tests act through the page and compare what it shows with the
 * cloud's projects, the server's API or the `config.json` on disk. Saving and syncing finish later
 * than the click that starts them, so the steps wait for a text or poll, and a check that
 * something is absent comes after such a wait.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  apiOf,
  expectPageError,
  makeRepo,
  openPage,
  openSandbox,
  openTeamCloud,
  runProgram,
  startServer,
} from "../bench/index.js";

/**
 * The name must match exactly: Playwright otherwise compares case-insensitive substrings, and
 * "Settings" would also find "Project settings — shop".
 */
const dialog = (page: Page, name = "Settings") => page.getByRole("dialog", { name, exact: true });
const button = (page: Page, name: string) => dialog(page).getByRole("button", { name, exact: true });

/** Opens a machine with one project, and a team cloud. They are only connected if `isConnected` is set. */
async function openSite({ isConnected = false } = {}) {
  const sandbox = openSandbox();
  const repo = await makeRepo({
    sandbox,
    at: join(sandbox.home, "shop"),
    files: { "CLAUDE.md": "Be brief." },
  });
  await runProgram(sandbox, ["add", repo]);
  const cloud = await openTeamCloud();
  // Refuses a slug that the cloud already has, and returns undefined for a free one.
  // `Object(body)` turns a missing body into an empty object, because `Reflect.get` throws on
  // anything that isn't an object.
  cloud.handle("POST /api/projects", ({ body }) => {
    const isTaken = cloud.projects.has(String(Reflect.get(Object(body), "slug")));
    return isTaken ? { status: 422, json: { error: "Project already exists" } } : undefined;
  });
  cloud.documents.set("/api/whoami", { name: "Ann", isAdmin: true });
  cloud.documents.set("/api/memory/corpus", { memories: [] });
  const access = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  // The connection is written before the server starts, so that the server finds it in its
  // configuration from the beginning.
  if (isConnected) await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(access)]);
  const server = await startServer(sandbox);
  // Reads the file again on each call, so a poll sees what the server has written in the meantime.
  const stored = async () => JSON.parse(await readFile(join(sandbox.dataDir, "config.json"), "utf8"));
  return { cloud, url: server.url, api: apiOf(server), stored };
}

/**
 * Waits for the heading first, because a key press isn't repeated like a wait for an element: a
 * shortcut pressed before the page listens would be lost.
 */
async function openConnections(page: Page, tab: string): Promise<void> {
  await page.getByRole("heading", { name: "All Projects" }).waitFor();
  await page.keyboard.press("Control+Shift+S");
  await button(page, "Connections").click();
  await button(page, tab).click();
}

async function openProject(page: Page): Promise<void> {
  await page.getByRole("navigation", { name: "Projects" }).getByText("shop", { exact: true }).click();
  await page.getByRole("toolbar", { name: "Board" }).getByRole("button", { name: "Settings" }).click();
}

it("syncs a board with the team cloud, disconnects it and syncs it again", async () => {
  const { url, api, cloud, stored } = await openSite();
  const page = await openPage(url);
  await openConnections(page, "Voxbury");
  await page.getByRole("switch", { name: "Enable Voxbury sync" }).click();
  await page.getByText("Setup Instructions").waitFor();
  const address = page.getByLabel("Workers API URL");
  await address.fill("http://voxbury.example");
  await address.press("Enter");
  await page.getByText("Enter an address that begins with https://").waitFor();
  expect((await stored()).cloud.workersUrl).toBeFalsy();
  await address.fill(cloud.url);
  await address.press("Enter");
  const token = page.getByLabel("API Token", { exact: true });
  await token.fill(cloud.token);
  await token.press("Enter");
  await page.getByText("Voxbury sync configured").waitFor();
  // The field is emptied once the token is stored, so the page doesn't go on showing the secret.
  await expect.poll(() => token.inputValue()).toBe("");
  // The server checks again, so that the cloud no longer counts as unreachable.
  const missing = async () => (await api.dependencies.status.query()).problems.map(({ id }) => id);
  await expect.poll(missing, { timeout: 30_000 }).not.toContain("brain");
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });

  await openProject(page);
  const settings = dialog(page, "Project settings — shop");
  const press = (name: string) => settings.getByRole("button", { name, exact: true }).click();
  await settings.getByText("local only").waitFor();
  // The first sync fails at reading the columns. `accept` takes this answer back, and must be
  // called before the second attempt.
  const accept = cloud.replace("GET /api/projects/*/columns", { status: 500, json: { error: "Broken" } });
  await press("Sync to Voxbury");
  await page.getByText("Sync failed: ").waitFor();
  accept();
  await press("Sync to Voxbury");
  await settings.getByText("on Voxbury").waitFor();
  expect(cloud.projects.has("shop")).toBe(true);
  // The page must ask for the user's rights again, because there was no cloud the first time.
  await settings.getByRole("button", { name: "Remove (team)" }).waitFor();

  await press("Disconnect locally");
  await dialog(page, "Disconnect from Voxbury").getByRole("button", { name: "Disconnect" }).click();
  await settings.getByText("local only").waitFor();
  // If the cloud still has "shop" from the first sync, the handler in `openSite` answers a second
  // creation with 422. The board must end up connected all the same.
  await press("Sync to Voxbury");
  await settings.getByText("on Voxbury").waitFor();
});

it("asks before merging two projects with the same name", async () => {
  const { url, cloud } = await openSite();
  const theirs = { id: "other", title: "Theirs", column_id: "backlog" };
  // The cloud's project has the slug of the local one but another repository, which is what makes
  // the page ask before it merges.
  cloud.addProject("shop", { name: "Shop", repo_url: "https://git.example/their/shop", cards: [theirs] });
  const page = await openPage(url);
  await openConnections(page, "Voxbury");
  await page.getByRole("switch", { name: "Enable Voxbury sync" }).click();
  await page.getByLabel("Workers API URL").fill(cloud.url);
  await page.getByLabel("API Token", { exact: true }).fill(cloud.token);
  await page.getByLabel("API Token", { exact: true }).press("Enter");
  await page.getByText("Voxbury sync configured").waitFor();
  await page.keyboard.press("Escape");
  await openProject(page);
  const settings = dialog(page, "Project settings — shop");
  await settings.getByText("local only").waitFor();
  // `count` doesn't wait, so it only means something after "local only" has shown that the
  // settings are rendered.
  expect(await settings.getByRole("button", { name: "Remove (team)" }).count()).toBe(0);
  await settings.getByRole("button", { name: "Sync to Voxbury" }).click();
  await page.getByText("https://git.example/their/shop").waitFor();
  await dialog(page, "Merge two boards").getByRole("button", { name: "Cancel" }).click();
  // Cancelling must leave the cloud's board as it was: still one card, with no local card added
  // and no field changed.
  expect(cloud.projects.get("shop")?.cards).toEqual([theirs]);
});

it("stores the API keys that two windows save at the same time", async () => {
  const { url, stored } = await openSite();
  const first = await openPage(url);
  const second = await openPage(url, { beside: first });
  for (const page of [first, second]) await openConnections(page, "AI providers");
  await first.getByLabel("Anthropic API key").fill("ant-secret");
  await second.getByLabel("OpenAI API key").fill("oai-secret");
  // Both keys are pressed without waiting for the first save to finish. If a save wrote back all
  // the settings as its window had loaded them, it would erase the other window's key.
  await Promise.all([
    first.getByLabel("Anthropic API key").press("Enter"),
    second.getByLabel("OpenAI API key").press("Enter"),
  ]);
  // Nothing may be stored under `models` before the first save. The poll then gets undefined and
  // tries again.
  const keys = async () => (await stored()).models?.providers;
  const both = { anthropic: { apiKey: "ant-secret" }, openai: { apiKey: "oai-secret" } };
  await expect.poll(keys).toEqual(both);
  await second.getByRole("button", { name: "Remove OpenAI API key" }).click();
  // Removing a key leaves an empty entry for its provider, and the other provider's key stays.
  await expect.poll(keys).toEqual({ ...both, openai: {} });
});

it("explains why nothing can be shown while the team cloud refuses requests", async () => {
  const { url, cloud } = await openSite({ isConnected: true });
  cloud.replace("* /**", { status: 403, json: { error: "Come back on Monday" } });
  const page = await openPage(url);
  expectPageError(page, /403|500/);
  const reason = (part: Page | Locator) => part.getByText("Come back on Monday").first().waitFor();
  await page.getByRole("button", { name: "Comments", exact: true }).click();
  await reason(page);
  // A list that couldn't be loaded must not be presented as an empty one: a button such as "All
  // time 0" or "Everyone 0" would claim that there are no comments.
  expect(await page.getByRole("button", { name: /^(All time|Everyone) *0/ }).count()).toBe(0);

  await page.keyboard.press("Control+Shift+S");
  // Searches within the dialog, because the page behind it has already shown the same text and
  // would satisfy a search of the whole page.
  await reason(dialog(page));
  await button(page, "Brain").click();
  for (const tab of ["Client brains", "Brain log"]) {
    await button(page, tab).click();
    await reason(dialog(page));
  }
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Cowork", exact: true }).click();
  await page.getByRole("button", { name: "Update a Site" }).click();
  await reason(dialog(page, "Update a live site"));
});

it("leads to the connection from sections that show nothing without a team cloud", async () => {
  const page = await openPage((await openSite()).url);
  expectPageError(page, /403/);
  // Starts on another tab of the connections, so that the links below have to select the "Voxbury"
  // tab and not merely the section.
  await openConnections(page, "Email");
  for (const [section, text] of [
    ["You", "Voxbury sync is off, so your profile can't be shown."],
    ["Brain", "The brain is not connected."],
  ] as const) {
    await button(page, section).click();
    await dialog(page).getByText(text).waitFor();
    await button(page, "Settings → Connections → Voxbury").click();
    await page.getByLabel("Workers API URL").waitFor();
  }
});
