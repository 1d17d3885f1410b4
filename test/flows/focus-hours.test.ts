import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { agentEvent, apiOf, openTeamwork, startServer, type TeamworkService } from "../bench/index.js";
import { openFocusPage } from "./focus-page.js";
import { openSite } from "./session-server.js";

const HOUR_MS = 3_600_000;
const DAY = "2026-03-10";

/** Opens a session in the site's folder with one hour of work that isn't logged yet. */
async function openSession({ hasTeamwork = true, env = {} } = {}) {
  const site = await openSite();
  const teamwork = await openTeamwork();
  const path = join(site.sandbox.dataDir, "config.json");
  const connection = { teamworkSiteUrl: teamwork.url, teamworkApiKey: "ada-key" };
  if (hasTeamwork) writeFileSync(path, JSON.stringify(connection));
  const { url } = await startServer(site.sandbox, { env });
  const api = apiOf({ url });
  const { id: sessionId } = await api.focus.create.mutate();
  const patch = { name: "Research", workingProjectDir: site.repo };
  await api.focus.updateSetup.mutate({ sessionId, patch });
  await api.focus.addTimeEntry.mutate({ sessionId, date: DAY, durationMs: HOUR_MS });
  const entries = async () => (await api.focus.get.query({ sessionId })).session?.timeEntries ?? [];
  return { site, teamwork, url, api, sessionId, entries };
}

async function openLogDialog(url: string): Promise<Page> {
  const page = await openFocusPage(url);
  await page.getByRole("button", { name: "Open Research" }).click();
  await page.getByRole("button", { name: /^(Expand )?Timer$/ }).click();
  await page.getByRole("button", { name: "Log to Teamwork" }).click();
  await chooseProject(page);
  return page;
}

async function chooseProject(page: Page): Promise<void> {
  await page.getByRole("combobox", { name: /^Project/ }).selectOption({ label: "Acme — Shop" });
}

const logged = ({ entries }: TeamworkService) => entries.map(({ hours, minutes }) => `${hours}:${minutes}`);
const log = (page: Page) => page.getByRole("button", { name: "Log time", exact: true }).click();

it("logs each hour only once, even if the hours change while the dialog is open", async () => {
  const { teamwork, url, api, sessionId, entries } = await openSession();
  const [first, second] = [await openLogDialog(url), await openLogDialog(url)];
  await api.focus.addTimeEntry.mutate({ sessionId, date: DAY, durationMs: 2 * HOUR_MS });
  await log(first);
  await first.getByText("Logged 1h 0m to Teamwork").waitFor();
  expect((await entries()).map(({ loggedAt }) => loggedAt !== null)).toEqual([true, false]);

  await log(second);
  await second.getByText("2h 0m 00s is left to log.").waitFor();
  expect(teamwork.entries).toHaveLength(1);
  await log(second);
  await second.getByText("Logged 2h 0m to Teamwork").waitFor();
  expect(logged(teamwork)).toEqual(["1:0", "2:0"]);
  expect((await entries()).every(({ loggedAt }) => loggedAt !== null)).toBe(true);
});

it("logs each month's hours on a day of that month, even if the server is in another time zone", async () => {
  const { teamwork, url } = await openSession({ env: { TZ: "Pacific/Auckland" } });
  const page = await openFocusPage(url);
  await page.getByRole("button", { name: "Open Research" }).click();
  await page.getByRole("button", { name: /^(Expand )?Timer$/ }).click();
  await page.getByRole("button", { name: "+ Add manual entry" }).click();
  await page.getByLabel("Date").fill("2026-04-01");
  await page.getByLabel("Minutes").fill("30");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByText("Apr 1").waitFor();
  await page.getByRole("button", { name: "Log to Teamwork" }).click();
  await chooseProject(page);
  await page.getByRole("combobox", { name: /^Task \(/ }).selectOption({ label: "+ Create a new task" });
  await page.getByText("Only the hours of March.").waitFor();
  await log(page);
  await page.getByText("Logged 1h 0m to Teamwork").waitFor();
  await log(page);
  await page.getByText("Logged 0h 30m to Teamwork").waitFor();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  const [taskId] = teamwork.tasks.keys();
  expect(teamwork.entries).toMatchObject([
    { taskId, hours: 1 },
    { taskId, minutes: 30, date: "2026-04-01" },
  ]);
});

it.each([
  ["logs the hours of a running session before it is deleted", "takes them"],
  ["keeps a session whose hours could not be logged", "refuses"],
  ["names the hours that go with a session where none can be logged", "is not set up"],
])("%s", async (_, tracker) => {
  const { site, teamwork, url, api, sessionId } = await openSession({
    hasTeamwork: tracker !== "is not set up",
  });
  await api.focus.linkCard.mutate({ sessionId, projectSlug: "site", newCardTitle: "Research" });
  await api.focus.spawn.mutate({ sessionId, mode: "fresh" });
  await agentEvent(site.sandbox.agentDir, "start");
  const page = await openFocusPage(url, { expectErrors: ["Failed to load resource"] });
  await page.getByRole("button", { name: "Open Research" }).hover();
  await page.getByRole("button", { name: "End & delete session" }).click();
  const question = page.getByRole("dialog", { name: "This session tracks a card" });
  // Work of less than 5 seconds isn't logged, so wait for more.
  const worked = tracker === "takes them" ? /^1h 0m (?:0[6-9]|[1-5]\d)s$/ : /^1h 0m \d\ds$/;
  await question.getByText(worked).waitFor();
  if (tracker === "is not set up") {
    await question.getByText("The unlogged time is deleted either way").waitFor();
    await question.getByRole("button", { name: "Complete, then delete" }).click();
  } else {
    const comeBack = teamwork.replace("GET /projects.json", { status: 401 });
    await question.getByRole("button", { name: "Complete & log, then delete" }).click();
    await page.getByText("Teamwork did not accept your key for this.").waitFor();
    if (tracker === "refuses") {
      await page.getByRole("button", { name: "Cancel" }).click();
      await page.getByText("The session was kept so its unlogged time isn't lost").waitFor();
      expect(await api.focus.list.query()).toHaveLength(1);
      return;
    }
    comeBack();
    // The user has corrected the key in another window.
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    await chooseProject(page);
    await log(page);
    await page.getByText("Logged 1h 0m to Teamwork").waitFor();
    // The agent ran in another month, so its time is logged separately.
    await log(page);
  }
  await expect.poll(async () => (await api.focus.list.query()).length, { timeout: 20_000 }).toBe(0);
  // The few seconds that the agent ran are rounded up to 5 minutes.
  expect(logged(teamwork)).toEqual(tracker === "takes them" ? ["1:0", "0:5"] : []);
});

it("counts a running session's work, but not the night after it", async () => {
  const { site, url, api, sessionId, entries } = await openSession();
  const [added] = await entries();
  if (added) await api.focus.deleteTimeEntry.mutate({ sessionId, entryId: added.id });
  await api.focus.spawn.mutate({ sessionId, mode: "fresh" });
  await agentEvent(site.sandbox.agentDir, "ready");
  const page = await openFocusPage(url);
  await page.getByRole("button", { name: "Open Research" }).click();
  await page.getByRole("button", { name: /^(Expand )?Timer$/ }).click();
  const button = page.getByRole("button", { name: "Log to Teamwork" });
  await expect.poll(() => button.getAttribute("title")).toBe("Pause the timer to log what it has counted.");

  const path = join(site.sandbox.dataDir, "focus", "sessions", sessionId, "session.json");
  const evening = Date.now() - 15 * HOUR_MS;
  const [start, end] = [evening, evening + HOUR_MS / 6].map((time) => new Date(time).toISOString());
  const moveToEvening = () => {
    const record = JSON.parse(readFileSync(path, "utf8"));
    Object.assign(record, { lastSpawnedAt: start, updatedAt: new Date().toISOString() });
    Object.assign(record.timeEntries[0], { start, end });
    writeFileSync(path, JSON.stringify(record));
    return page.getByText("10m 00s").first().isVisible();
  };
  // The server may be saving the record at the same moment, so try until the page shows the change.
  await expect.poll(moveToEvening, { interval: 1_000, timeout: 30_000 }).toBe(true);
  // The user's next key press counts as work again.
  await page.reload();
  await page.getByText("10m 00s").first().waitFor();
  await page.keyboard.press("Shift");
  await expect.poll(async () => (await entries()).length).toBe(2);
  await button.click();
  await chooseProject(page);
  expect(await page.getByRole("spinbutton", { name: "Minutes" }).inputValue()).toBe("10");
});
