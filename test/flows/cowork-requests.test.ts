/*
 * Checks two ways in which work leaves a user's own workspace: a request that becomes a card on
 * the developers' board, and a chip that is offered to other organizations. The team cloud lives
 * in the test's own process, so what is done in the browser can be read from `cloud` directly. In
 * the other direction, the first test changes the cloud's data and waits for the page to follow.
 */
import { readFileSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { runProgram } from "../bench/index.js";
import { addChip, chipRow, openAdmin, openChipTeam } from "./chip-page.js";
import { openCowork } from "./cowork-page.js";
import { openCoworkPage } from "./design-page.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const LIMIT = { timeout: 30_000 };

it("sends a request to the developers' board only once, and shows its progress", async () => {
  const { sandbox, own, cloud, serve } = await openCowork();
  await runProgram(sandbox, ["add", own]);
  const path = `${sandbox.dataDir}/projects/own/meta.json`;
  // Marks the project as synced and keeps its other settings. This happens after `add` has written
  // the file and before the server starts.
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, "utf8")), cloudSynced: true }));
  const project = cloud.addProject("own");
  const { url } = await serve();
  const page = await openCoworkPage(url);
  await button(page, "Ask the developers").click();
  await page.getByLabel("Title").fill("Bigger prices");
  await page.getByLabel("What do you need?").fill("Nobody can read them.");
  // The date is still missing, so the dialog stays open and asks for it instead of sending.
  await button(page, "Send request").press("Enter");
  await page.getByText("Choose the day by which you need it.").waitFor();
  await page.getByLabel("Needed by").fill("2027-03-01");
  await page.getByLabel("Your name").fill("Ada");
  // The second click must not send the request again. `toMatchObject` also compares the length of
  // an array, so a second card would fail below.
  await button(page, "Send request").dblclick();
  // The cards are read without polling, so the dialog has to be gone first.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(project.cards).toMatchObject([{ title: "Bigger prices", prompt: "Nobody can read them." }]);

  const row = page.getByRole("complementary", { name: "Recent work" }).getByRole("listitem");
  await row.getByText("open", { exact: true }).waitFor(LIMIT);
  await row.getByTitle("Working…").waitFor(LIMIT);
  await row.getByRole("button", { name: /^Bigger prices/ }).click();
  await page.getByText("Nobody can read them.").waitFor();
  // The card belongs to the developers, so its agent can't be resumed here.
  expect(await button(page, "Resume chat").count()).toBe(0);
  // The status of the request and the column of its card are kept apart, so both are moved.
  for (const request of cloud.registry.requests) request.status = "in review";
  for (const card of project.cards) card.column_id = "review";
  await row.getByText("in review", { exact: true }).waitFor(LIMIT);
  // The mark for running work stays while the request is in review.
  expect(await row.getByTitle("Working…").count()).toBe(1);
  await button(page, "Show on the board").click();
  await page.getByRole("heading", { name: "Review" }).waitFor();
  await page.getByText("Bigger prices", { exact: true }).waitFor();
});

it("offers an organization's chip to all others, once a platform reviewer accepts it", async () => {
  const { cloud, open } = await openChipTeam();
  addChip(cloud, "audit");
  const { page } = await open("ana", { isAdmin: true });
  // A locator is looked up anew at each use, so this one also serves the dialog of the second
  // offer.
  const answer = page.getByRole("dialog").getByRole("textbox");
  const offer = async (note: string) => {
    await button(page, "Offer to everyone").click();
    await answer.fill(note);
    await button(page, "Offer").click();
  };
  await offer("Finds dead pages.");
  await page.getByText('"Audit" is offered.').waitFor();

  const bea = await open("bea", { canPlatformChips: true });
  await button(bea.page, "Platform").click();
  await bea.page.getByText("Finds dead pages.").waitFor();
  await button(bea.page, "Decline").click();
  await bea.page.getByRole("dialog").getByRole("textbox").fill("Too special.");
  // The dialog's own button has the same name as the one that opened it, so the search is limited
  // to the dialog.
  await bea.page.getByRole("dialog").getByRole("button", { name: "Decline" }).click();
  await bea.page.getByText("Nothing offered.").waitFor();

  await offer("For everybody now.");
  // The declined offer is gone and the new one has arrived. Without this wait, the reviewer could
  // reload too early and see an empty list.
  await expect.poll(() => cloud.registry.drafts.offers).toHaveLength(1);
  await bea.page.reload();
  await openAdmin(bea.page);
  await button(bea.page, "Platform").click();
  await button(bea.page, "Share with everyone").click();
  await bea.page.getByText("Nothing offered.").waitFor();
  await button(bea.page, "Chips").click();
  // The accepted chip now appears in the reviewer's own list, marked as shared with all.
  await chipRow(bea.page, "Audit").getByText("Every organization").waitFor();
});
