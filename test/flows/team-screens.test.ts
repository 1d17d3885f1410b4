/*
 * Drives the team's screens in a browser, with a running server and a test cloud behind them. Each
 * test calls open(), which fills the cloud, prepares a sandbox with a synced project, starts the
 * server and waits until the board is visible. The tests then change the cloud's data or its
 * answers while they use the page, and check both what the page shows and what the cloud holds.
 * Counts such as 10 removed entries or 12 events depend on what fillTeam puts into the cloud.
 */
import { readFileSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  expectPageError,
  fillTeam,
  GOOGLE_DOCUMENT,
  type GoogleAccount,
  makeRepo,
  openGoogleAccount,
  openPage,
  openSandbox,
  openTeamCloud,
  type RunningServer,
  runProgram,
  type Sandbox,
  startServer,
  type TeamCloud,
  type TeamData,
} from "../bench/index.js";

interface Team {
  sandbox: Sandbox;
  cloud: TeamCloud;
  server: RunningServer;
  page: Page;
  /**
   * The cloud answers from this data, so a test can change it while the page is open and can read
   * the effect of a click from it.
   */
  data: TeamData;
}

/**
 * Without a Google account, the sandbox gets no extra environment and nothing is connected.
 */
async function open(google?: GoogleAccount): Promise<Team> {
  const sandbox = openSandbox({ env: google?.env });
  google?.connect(sandbox.dataDir);
  const cloud = await openTeamCloud();
  const data = fillTeam(cloud);
  const repo = await makeRepo({ sandbox, at: `${sandbox.home}/shop`, files: { "CLAUDE.md": "Be brief." } });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  await runProgram(sandbox, ["add", repo]);
  const metaPath = `${sandbox.dataDir}/projects/shop/meta.json`;
  // Has to follow the "add" command, because it reads the meta file of the added project, and
  // precede the server's start. The spread keeps the other fields.
  writeFileSync(
    metaPath,
    JSON.stringify({ ...JSON.parse(readFileSync(metaPath, "utf8")), cloudSynced: true }),
  );
  cloud.addProject("shop");
  const server = await startServer(sandbox);
  const page = await openPage(server.url);
  await page.getByText("shop", { exact: true }).first().click();
  await page.getByRole("heading", { name: "Backlog" }).waitFor();
  return { sandbox, cloud, server, page, data };
}

/**
 * A string must match the whole name, so "Remove" finds neither "Removed (10)" nor "Remove
 * selected (45)". A pattern may match a part of it.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: typeof name === "string" });
const openFromMore = async (page: Page, name: string) => {
  await button(page, "More").click();
  // The same text can also occur earlier in the page, so the last match is taken as the entry of
  // the menu that has just opened.
  await page.getByText(name, { exact: true }).last().click();
};

it("removes 50 entries despite a lost response, and shows a new token until the user dismisses it", async () => {
  const { page, data } = await open();
  expectPageError(page, /502/);
  await openFromMore(page, "Settings");
  await button(page, "Brain").click();
  await button(page, "Brain log").click();
  await button(page, "Removed (10)").waitFor();
  // Some entries on the first page belong to other departments, so the user can't select them.
  await page
    .getByRole("checkbox", { name: /^Select/ })
    .first()
    .waitFor();
  // Clicking toggles a box, so this relies on none being checked yet. Disabled boxes are left out.
  await page.evaluate(() => {
    for (const box of document.querySelectorAll<HTMLInputElement>("input[type=checkbox]:enabled"))
      box.click();
  });
  // The number is read from the page and used in all texts below. With 45 chosen entries, the last
  // count must be "Removed (55)".
  const chosen = await page.getByRole("checkbox", { checked: true }).count();
  expect(chosen).toBeGreaterThan(40);
  // Set directly before the removal, so that it hits this request and not one that loads the page.
  data.losesNextAnswer = true;
  await button(page, `Remove selected (${chosen})`).click();
  await button(page, "Remove").click();
  await page.getByText(`It is not known if these ${chosen} entries are removed:`).waitFor();
  await button(page, "Try again").click();
  await page.getByText(`${chosen} entries are no longer in the brain.`).waitFor();
  // The count grows by the chosen entries once, although the removal was sent twice.
  await button(page, `Removed (${10 + chosen})`).waitFor();
  await page.keyboard.press("Escape");

  await openFromMore(page, "Admin");
  await button(page, "Users").click();
  await button(page, "Add user").click();
  await page.getByLabel("Name").fill("Grace");
  await page.keyboard.press("Enter");
  await page.getByText("secret-member-token").waitFor();
  await button(page, "Audit").click();
  // The other test of the audit log sees 12 events. Adding Grace has made one more.
  await page.getByText("13 events").waitFor();
  await button(page, "Users").click();
  await page.getByText("secret-member-token").waitFor();
  const token = page.getByRole("status").filter({ hasText: "New token for Grace" });
  await token.getByRole("button", { name: "Dismiss" }).click();
  // Leaves the users and comes back, to show that a dismissed token doesn't return.
  await button(page, "Engagement").click();
  await button(page, "Users").click();
  // Wait for the list to load first. Otherwise the next check could pass on a page that is still
  // empty.
  await page.getByText("Grace").first().waitFor();
  expect(await page.content()).not.toContain("secret-member-token");
});

it("erases, allows and archives entries by keyboard, and keeps the focus and unsaved text", async () => {
  const { page, cloud, data } = await open();
  expectPageError(page, /502/);
  const drop = (id = "") => {
    data.entries = data.entries.filter((entry) => entry.id !== id);
  };
  let losesAnswer = true;
  // The first request erases the entry but drops the connection. The second one then finds no such
  // entry and gets a 404, which the page must treat as success, since the entry is gone.
  cloud.handle("POST /api/brain-log/entries/*/erase", (_, id) => {
    if (!data.entries.some((entry) => entry.id === id))
      return { status: 404, json: { error: "Entry not found" } };
    drop(id);
    if (!losesAnswer) return { json: { canReturn: false } };
    losesAnswer = false;
    return { drop: true };
  });
  // An allowed entry is taken out of the data altogether, so the count of removed entries falls by
  // one.
  cloud.handle("POST /api/brain-log/entries/*/allow", (_, id) => {
    drop(id);
    return { json: { status: "active" } };
  });
  cloud.handle("POST /api/memory/*/archive", (_, id) => {
    drop(id);
    return { json: { ok: true } };
  });
  // Gives the text of the focused control and the position of its row in the list, counted from 0.
  // The position is null if the control is in no row.
  const focused = () =>
    page.evaluate(() => {
      const control = document.activeElement;
      const row = control?.closest("li");
      return [control?.textContent, row ? [...(row.parentElement?.children ?? [])].indexOf(row) : null];
    });
  const removed = () => data.entries.filter(({ status }) => status === "blocked").length;

  await openFromMore(page, "Settings");
  await button(page, "Brain").click();
  await button(page, "Brain log").click();
  await button(page, "Removed (10)").click();
  await button(page, "Allow again").nth(1).press("Enter");
  await page.getByRole("dialog").last().getByRole("button", { name: "Allow again" }).press("Enter");
  await page.getByText("The entry is back in the brain.").waitFor();
  // The second row has gone and the next one has moved up. The focus must be on that row's button,
  // still at position 1, and not be lost with the old row.
  await expect.poll(focused).toEqual(["Allow again", 1]);

  await button(page, "Erase").nth(1).press("Enter");
  await page.getByLabel("Type erase to go on").fill("erase");
  const erase = page.getByRole("dialog").last().getByRole("button", { name: "Erase" });
  await erase.press("Enter");
  await page.getByText("The brain did not answer").waitFor();
  // One entry was allowed and one erased, so 10 has become 8. The list is up to date even though
  // the answer was lost.
  await button(page, "Removed (8)").waitFor();
  expect(await page.getByText("The entry is back in the brain.").count()).toBe(0);
  // The dialog must still be open after the failure, because this presses the same button again.
  await erase.press("Enter");
  await page.getByRole("status").getByText("no longer in the brain").waitFor();
  await expect.poll(focused).toEqual(["Erase", 1]);
  // Still 8, so the second attempt has erased nothing else.
  expect(removed()).toBe(8);

  await button(page, "In the brain").click();
  await page.locator("li button").first().click();
  await button(page, "Edit").click();
  await page.getByLabel("Title").fill("A better title");
  await button(page, "Back").click();
  // Escape would close the settings, but the changed title is not saved, so the page must ask
  // first and name the place of the edit.
  await page.keyboard.press("Escape");
  await page.getByText('"Brain → Brain log"').waitFor();
  await button(page, "Stay").click();
  await expect.poll(() => page.getByLabel("Title").inputValue()).toBe("A better title");
  await button(page, "Cancel").click();
  await button(page, "Discard and leave").click();

  await button(page, "Projects").click();
  await page.getByRole("cell").getByRole("button", { name: "Shop", exact: true }).click();
  await button(page, "Archive").nth(2).press("Enter");
  await page.getByRole("dialog").last().getByRole("button", { name: "Archive" }).press("Enter");
  // Exactly one request may arrive, so a key press that counted twice would fail here.
  await expect.poll(() => cloud.requestsTo("POST /api/memory/*/archive").length).toBe(1);
  await expect.poll(focused).toEqual(["Archive", 2]);
});

it("approves submissions one after the other by keyboard, and creates a card from a suggestion", async () => {
  const { page, data } = await open();
  await button(page, /^Review/).press("Enter");
  const approve = page.getByRole("dialog").getByRole("button", { name: "Approve" });
  // The focus is set only this once. From here on the loop presses nothing but Enter, so it works
  // only if the page moves the focus to the next submission.
  await approve.first().focus();
  // Stops when two submissions are left. With 5 pending ones it would approve three.
  for (let left = data.pending.length; left > 2; left--) {
    // Counted apart from the pending submissions, because the dialog need not show all of them at
    // once.
    const shown = await approve.count();
    await page.keyboard.press("Enter");
    await expect.poll(() => data.pending.length).toBe(left - 1);
    // Wait until the approved submission disappears. Until then its button has the focus, and ignores another key
    // press.
    await expect.poll(() => approve.count()).toBe(shown - 1);
    await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Approve");
  }
  await page.keyboard.press("Escape");

  await openFromMore(page, "Suggestions");
  await button(page, "Create task").first().click();
  await page.getByRole("combobox", { name: "Project for the new card" }).click();
  await page.getByRole("option", { name: "shop" }).click();
  await page.getByText("Card created in Backlog").waitFor();
  expect(data.suggestions[0]?.state).toBe("accepted");
});

it("shows what the filters of the memory, the cards and the audit log leave, and offers every member", async () => {
  const { page, data } = await open();
  // Keeps entries of the project and facts of any scope, so no gotcha outside the project is left.
  // The filters "gotcha" and "org" together must then find nothing.
  data.entries = data.entries.filter(({ scope, type }) => scope === "project" || type === "fact");
  await button(page, "Memory").click();
  await page.getByRole("heading", { name: "Waiting for review" }).waitFor();
  await button(page, "gotcha").click();
  await page.getByRole("heading", { name: "Waiting for review" }).waitFor({ state: "hidden" });
  await button(page, "org").click();
  await page.getByText("No matches.").waitFor();

  await openFromMore(page, "Admin");
  await button(page, "Cards").click();
  await page.getByText("No measured card time yet").waitFor();
  await page.getByLabel("Project slug").fill("sho");
  // Without a filter the empty list says that nothing is measured yet. With one it must say that
  // nothing matches.
  await page.getByText("No cards match.").waitFor();
  await button(page, "Per-user").click();
  await page.getByRole("combobox", { name: "Member" }).click();
  await page.getByPlaceholder("Type to filter...").fill("Zoe");
  await page.getByText("No matches").waitFor();
  await page.keyboard.press("Escape");

  await button(page, "Audit").click();
  await page.getByText("12 events").waitFor();
  // The second name is chosen while the first is still set, so it must replace it and not add to
  // it.
  for (const name of ["Bo 1", "Eve 4"]) {
    await page.getByRole("combobox", { name: "Audit member" }).click();
    await page.getByRole("option", { name, exact: true }).click();
    // Without an exact match, this would also accept "11 events".
    await page.getByText("1 event", { exact: true }).waitFor();
    await page.getByRole("cell", { name, exact: true }).waitFor();
  }
});

it("loads the memory again after the cloud has failed", async () => {
  const { page, cloud } = await open();
  expectPageError(page, /503/);
  const list = "GET /api/projects/*/memory/list";
  // Replaced before the memory is opened, so that its very first load fails.
  cloud.replace(list, { status: 503, json: { error: "Down for maintenance" } });
  await button(page, "Memory").click();
  await page.getByText("Couldn't load memory. Down for maintenance").waitFor();
  // isVisible() doesn't wait, so this check is only meaningful after the error message has
  // appeared.
  expect(await page.getByRole("heading", { name: "Waiting for review" }).isVisible()).toBe(false);
  cloud.replace(list, { json: { memories: [] } });
  await button(page, "Try again").click();
  await page.getByText("No memories yet for this project.").waitFor();
  await page.getByRole("heading", { name: "Waiting for review" }).waitFor();
});

it("restores an unfinished edit after the user visits another tab", async () => {
  const { page } = await open();
  await openFromMore(page, "Settings");
  await button(page, "Brain").click();
  await button(page, "Shop").click();
  await button(page, "Next").click();
  await page.getByText("Showing 51-100 of 110").waitFor();
  // The list is on its second page of 50, so a restored edit must bring back the page as well as
  // the text.
  await button(page, "Edit").nth(2).click();
  await page.getByLabel("Body").fill("An hour of work");

  // Leaves without saving, and a second edit is begun in the log. Both texts must be kept side by
  // side.
  await button(page, "Brain log").click();
  await button(page, /^Invoices go out/)
    .first()
    .click();
  await button(page, "Edit").click();
  await page.getByRole("textbox", { name: "Title" }).fill("Invoices");
  await button(page, "Activity").click();
  await page.getByText("Old title").or(page.getByText("Changed the text.")).first().waitFor();

  await button(page, "Projects").click();
  expect(await page.getByLabel("Body").inputValue()).toBe("An hour of work");
  await button(page, "Brain log").click();
  expect(await page.getByRole("textbox", { name: "Title" }).inputValue()).toBe("Invoices");
});

it("keeps a project that was linked during the setup, and recovers if the server is killed during a run", async () => {
  const google = await openGoogleAccount();
  // A run that finds nothing would end at once, and files older than a month are ignored.
  const modifiedTime = new Date(Date.now() - 86_400_000).toISOString();
  google.files.push({
    ...{ id: "contract", name: "Contract", mimeType: GOOGLE_DOCUMENT, parent: "contracts-1", modifiedTime },
    ...{ content: "Invoices are due after 30 days. ".repeat(20) },
  });
  const { sandbox, cloud, server, page } = await open(google);
  // Holds up the export for a minute, so the run is still going when the server is killed.
  google.delay("GET /drive/v3/files/contract/export", 60_000);
  await openFromMore(page, "Settings");
  await button(page, "Brain").click();
  await button(page, "Client brains").click();
  await button(page, "Set up loading").click();
  await page.getByLabel("Drive folders and files").fill("https://drive.google.com/drive/folders/contracts-1");
  // Leaves the unfinished setup to link a project. The setup was opened before that, so saving it
  // later could write back an old list of projects.
  await button(page, "Projects").first().click();
  await button(page, "Acme GmbH & Co. KG?").click();
  await expect.poll(() => cloud.brains.brains[0]?.projects).toEqual(["shop", "acme-blog"]);
  await button(page, "Client brains").click();
  await button(page, "Save and run").click();
  await page.getByText(/^Running/).waitFor();
  // Checked again after saving, because the link must survive it.
  expect(cloud.brains.brains[0]?.projects).toEqual(["shop", "acme-blog"]);

  // Has to be in place before the kill, since the open page runs into connection errors at once.
  expectPageError(page, /ERR_|WebSocket|404/);
  server.child.kill("SIGKILL");
  // The port is free only after the process has ended.
  await server.ended;
  await page.getByText("Plenara's server does not answer.").first().waitFor();
  // The page stays open and keeps calling its old address, so the new server needs the same port.
  await startServer(sandbox, { port: Number(new URL(server.url).port) });
  // The button can be used again only if the page no longer takes the interrupted run for a
  // running one.
  await expect.poll(() => button(page, "Sync now").isEnabled(), { timeout: 30_000 }).toBe(true);
});
