/*
 * Tests how a card's working time reaches an outside time tracker, with the board open in a
 * browser and cards also changed through the API. Both tests put the tracker's settings into the
 * site's config before the server starts, then finish the setup in the page's dialogs. One makes
 * the first attempt to log time fail, and checks that the second uses the task left by the first.
 * The other chooses between two trackers and logs time for a card that is already done. What was
 * sent is read from the tasks and entries that the tracker objects hold.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import {
  apiOf,
  expectPageError,
  openClockify,
  openMarrowby,
  openTeamwork,
  startServer,
  type TeamworkService,
} from "../bench/index.js";
import { cardOf, openBoard } from "./board-page.js";
import { openSite, type Site, waitForColumn } from "./session-server.js";

/**
 * Merges the settings into config.json before the start, so that the server finds them when it
 * comes up. A missing file counts as an empty object, and a key in both places takes the new value
 * as a whole.
 */
async function serve(site: Site, config: object, env: Record<string, string> = {}) {
  const path = join(site.sandbox.dataDir, "config.json");
  const before = JSON.parse(await readFile(path, "utf8").catch(() => "{}"));
  await writeFile(path, JSON.stringify({ ...before, ...config }));
  const { url } = await startServer(site.sandbox, { env });
  const api = apiOf({ url });
  await api.project.updateMeta.mutate({ slug: "site", pushOnComplete: false });
  return { api, page: await openBoard(url) };
}

const toTeamwork = (teamwork: TeamworkService) => ({
  teamworkSiteUrl: teamwork.url,
  teamworkApiKey: "ada-key",
});

it("mirrors cards as Teamwork tasks, and logs a card's time on only one task, however often the user tries", async () => {
  const site = await openSite();
  const teamwork = await openTeamwork();
  const { api, page } = await serve(site, toTeamwork(teamwork));
  await page.getByTitle("Project settings (task sources, Teamwork)").click();
  const settings = page.getByRole("dialog", { name: "Project settings — Site" });
  await settings.getByRole("button", { name: "Teamwork", exact: true }).click();
  await settings.getByRole("switch", { name: "Teamwork enabled for this project" }).click();
  await settings.getByRole("combobox", { name: /^Teamwork project/ }).click();
  await page.getByRole("option", { name: /Shop/ }).click();
  await settings.getByText("Sync existing cards").waitFor();
  await settings.getByText("Completing a card logs its time to Teamwork").waitFor();
  expect(teamwork.tasklists.map(({ name }) => name)).toContain("Inbox");
  await page.keyboard.press("Escape");

  // This card is created through the server's API and has its Teamwork task at once. The next card
  // is added with site.addCard and has none until its time is logged.
  const { id } = await api.board.createCard.mutate({
    ...{ slug: "site", title: "Homepage", prompt: "reply: Done.", columnId: "backlog" },
    ...{ isolation: "worktree", baseRef: "main", autoReview: true },
  });
  // The service numbers this first task 700, so the task for "Basket" becomes 701 below.
  expect((await site.card(id))?.teamworkTicketId).toBe(700);

  const other = await site.addCard({ title: "Basket", prompt: "reply: Done.", autoReview: true });
  await api.session.start.mutate({ slug: "site", cardId: other });
  await waitForColumn(site, other, "review");
  // One request to log time fails, and the next gets the normal answer. Creating the task is not
  // affected, so the failed attempt leaves task 701 behind.
  teamwork.replace("POST /projects/api/v3/tasks/*/time.json", {
    status: 500,
    text: "Out of order",
    times: 1,
  });
  await cardOf(page, "Basket").click();
  // The summary tells the two attempts apart: it says whether the form would create a task or use
  // one that the card already has.
  const complete = async (summary: string) => {
    // If the pointer rested on the button while its word changed, the button would ignore the next click for a moment.
    await page.mouse.move(0, 0);
    await page.getByRole("button", { name: "Complete", exact: true }).click();
    const form = page.getByRole("dialog", { name: "Log time" });
    await form.getByText(summary).waitFor();
    await form.getByLabel("Minutes *").fill("15");
    await form.getByLabel("Minutes *").press("Enter");
  };
  await complete('A new Teamwork task will be created from "Basket"');
  await page
    .getByText(/^Time logging failed, so the card was not completed: Failed to log time: 500/)
    .waitFor();
  await complete("Logging against existing task #701.");
  await waitForColumn(site, other, "done");
  // A retry that created its own task would add a second "Basket" here.
  expect([...teamwork.tasks.values()].map(({ title }) => title)).toEqual(["Homepage", "Basket"]);
  // Matching an array also compares its length, so a second entry for the same 15 minutes would
  // fail.
  expect(teamwork.entries).toMatchObject([{ taskId: 701, minutes: 15, userId: 1 }]);
  // Polled, because the task may be completed a little after the card has reached Done.
  await expect.poll(() => teamwork.tasks.get(701)).toMatchObject({ isComplete: true, stageId: 33 });
});

it("lets the user choose between two time trackers, and can log a card's time after it is done", async () => {
  const site = await openSite();
  const [marrowby, clockify] = await Promise.all([openMarrowby(), openClockify()]);
  const config = { marrowbyBaseUrl: marrowby.url, marrowbyApiToken: "ticket-token" };
  // The server runs in Tokyo's time zone, so that a start time worked out with the server's clock
  // instead of the page's shows up as a shift of hours at the end.
  const env = { PLENARA_CLOCKIFY_API_URL: clockify.url, TZ: "Asia/Tokyo" };
  const { api, page } = await serve(site, config, env);
  await page.keyboard.press("Control+Shift+S");
  const dialog = page.getByRole("dialog", { name: "Settings", exact: true });
  await dialog.getByRole("button", { name: "Connections", exact: true }).click();
  await dialog.getByRole("button", { name: "Integrations", exact: true }).click();
  const key = dialog.getByLabel("API key");
  // A refused key is stored as well. The user corrects it in the same field.
  expectPageError(page, /400/);
  await key.fill("clck-key");
  await key.press("Enter");
  await dialog.getByRole("button", { name: "Disconnect Clockify" }).waitFor();
  expect(await key.inputValue()).toBe("clck-key");
  // A locator looks the element up anew at each use, so this one can wait for the message to
  // vanish as well as to appear.
  const refused = dialog.getByRole("status").filter({ hasText: "Clockify did not accept this key." });
  // The first round corrects the key, disconnects and enters the refused key again. The second
  // corrects it once more and stops at the break, so the test goes on with a connected Clockify.
  for (const isAgain of [false, true]) {
    await key.fill("clock-key");
    await key.press("Enter");
    await page.getByText("Connected to Clockify as Ada").waitFor();
    await refused.waitFor({ state: "detached" });
    if (isAgain) break;
    // What was known about the old key must not affect the next one.
    await dialog.getByRole("button", { name: "Disconnect Clockify" }).click();
    await key.fill("clck-key");
    await key.press("Enter");
    // The short limit makes the test fail if the refusal is held back by what was known of the
    // accepted key.
    await refused.waitFor({ timeout: 4_000 });
  }
  const question = "Both Clockify and Marrowby are set up. Choose which one receives your time below.";
  await dialog.getByText(question).waitFor();
  await dialog.getByRole("button", { name: "Clockify", exact: true }).click();
  await dialog.getByText(question).waitFor({ state: "detached" });
  expect(await api.time.destination.query()).toMatchObject({ destination: "clockify" });
  await dialog.getByText("on a board linked to Marrowby: Marrowby").waitFor();
  await dialog.getByText("All other cards: Clockify").waitFor();
  await page.keyboard.press("Escape");

  const id = await site.addCard({ title: "Basket", prompt: "reply: Done.", autoReview: true });
  await api.session.start.mutate({ slug: "site", cardId: id });
  await waitForColumn(site, id, "review");
  // The page must show the card before it is done, because it polls Done less often.
  await cardOf(page, "Basket").waitFor();
  // The card gets 10 minutes of work, while its session below began 20 minutes ago. The two differ
  // on purpose: the page must report the 10 minutes, not the time since the start.
  await site.board.updateCard(id, { totalTimeMs: 10 * 60_000 });
  const sessions = new SessionManager("site");
  const record = await sessions.get(id);
  const startedAt = new Date(Date.now() - 20 * 60_000).toISOString();
  if (record) await sessions.writeSessions({ [id]: { ...record, startedAt, cardTimeMsAtStart: 0 } });
  // Moving the card through the API passes by the form for logging time, so the card ends in Done
  // with its time still open.
  await api.board.moveCard.mutate({ slug: "site", cardId: id, toColumnId: "done" });
  await cardOf(page, "Basket").getByText("Time not logged").waitFor({ timeout: 30_000 });
  await cardOf(page, "Basket").click();
  await page.getByText("Time was not logged: 10 min of work. Log time sends it to Clockify.").waitFor();
  const open = page.getByRole("button", { name: "Log time" });
  await open.click();
  const form = page.getByRole("dialog", { name: "Log time · Clockify" });
  const project = form.getByRole("combobox", { name: /^Project/ });
  await project.click();
  await page.getByRole("option", { name: "Shop — Acme" }).click();
  await form.getByLabel("Minutes").fill("10");
  await form.getByLabel("Minutes").press("Enter");
  await page.getByText("Time was not logged").waitFor({ state: "detached" });
  expect(clockify.entries).toHaveLength(1);
  // The form uses the page's time zone, which isn't the server's.
  const hoursAgo = (Date.now() - Date.parse(String(clockify.entries[0]?.start))) / 3_600_000;
  // With a precision of 0, the difference must be below half an hour. A start 10 minutes ago gives
  // about 0.17 and passes, but a shift by whole hours does not.
  expect(hoursAgo).toBeCloseTo(0, 0);
  await open.click();
  await form.getByText(/^Logged to Clockify on /).waitFor();
  // The form suggests the same client for the board's next hours.
  await project.getByText("Shop — Acme").waitFor();
});
