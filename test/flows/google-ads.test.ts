/*
 * Plays three marketing flows on the cowork page: auditing and reviewing a Google Ads account,
 * building campaigns, and making a card for each prospect. Each test opens its own team, and those
 * that need the agent set its answers with `steerAgent` before the action that asks for them. Long
 * work leaves an item in the list of recent work, and the tests open the results from there. The
 * second test also kills the server while an agent is working and starts another one on the same
 * data, to see what the user is told and what still waits for that agent.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { ACME, adsAnswers, installAdsBrowser, ZETA } from "../bench/google-ads.js";
import {
  agentEvent,
  git,
  isAlive,
  openGoogleAccount,
  openPage,
  type SandboxOptions,
  steerAgent,
} from "../bench/index.js";
import { openCowork } from "./cowork-page.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

/** Opens a team that has the chips for ads and outreach. Its browser isn't signed in to Google yet. */
async function openAdsTeam(options: SandboxOptions = {}) {
  const site = await openCowork(options);
  // Has to be in place before `serve` starts the server.
  installAdsBrowser(site.sandbox);
  const labels = { "conversion-audit": "Audit", "ads-performance": "Performance", "ads-setup": "Set up" };
  // `openChip` finds a chip by this label, not by its id: "Audit" opens `conversion-audit`.
  for (const [id, label] of Object.entries({ ...labels, outreach: "Outbound" })) {
    const facts = { family: "marketing", groupId: "paid", version: 1, enabled: true, hasSkill: false };
    site.cloud.registry.chips.push({ id, label, ...facts });
  }
  return site;
}

/**
 * The local storage belongs to the server's address, so the page has to be open before the mode
 * can be set. The reload makes the app read it.
 */
async function openCoworkPage(url: string): Promise<Page> {
  const page = await openPage(url);
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  return page;
}

/**
 * Goes through the group "Marketing" and its section to the chip, which is looked for in the
 * dialog only. The same name elsewhere on the page doesn't matter.
 */
async function openChip(page: Page, name: RegExp): Promise<void> {
  await button(page, "Marketing").first().click();
  await page.getByRole("button", { name: /^Paid & Measurement/ }).click();
  await page.getByRole("dialog").getByRole("button", { name }).click();
}

async function chooseAccount(page: Page, name: RegExp): Promise<void> {
  await page.getByText("Which account?").click();
  await page.getByRole("option", { name }).click();
}

/** Opens an item from the list of recent work, even if it is done. */
async function openWork(page: Page, name: RegExp): Promise<void> {
  // The button's name contains a count, so only its beginning is fixed.
  await button(page, /^All \d/).click();
  await page
    .getByRole("complementary", { name: "Recent work" })
    .getByRole("button", { name })
    .first()
    .click();
}

/**
 * Answers only prompts that contain this text, so it can stand in one list with the answers about
 * ads.
 */
const docAnswer = {
  match: "Google Doc titled",
  answer: { docUrl: "https://docs.google.com/document/d/1", ok: true },
};

it("signs in, audits an account of the second Google account, and shares a review", async () => {
  const google = await openGoogleAccount();
  const { sandbox, serve } = await openAdsTeam({ env: google.env });
  google.connect(sandbox.dataDir);
  // The agent first reports that nobody is signed in, which makes the form offer the sign-in.
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { lines: [], signedOut: true } }] });
  const { url } = await serve();
  const page = await openCoworkPage(url);
  await openChip(page, /^Audit/);
  await button(page, "Sign in to Google").click();
  await page.getByText("Sign in to Google in the browser window").waitFor();
  // The sign-in happens in another browser window, so its request to Google is the sign that it
  // has got there. Starting a browser can take a while, hence the longer timeout.
  await expect
    .poll(() => google.requests.map(({ path }) => path), { timeout: 30_000 })
    .toContain("/AddSession");

  // Replaces the "signed out" answer. This has to come before the click on refresh, which asks the
  // agent again.
  steerAgent(sandbox.agentDir, { printAnswers: [docAnswer, ...Object.values(adsAnswers)] });
  await button(page, "I've signed in — refresh").click();
  await page.getByLabel("Google account").selectOption("bo@agency.example");
  await chooseAccount(page, /^Zeta · 234-567-8901$/);
  await button(page, "Audit the account").click();
  await page.getByText("1 thing changing the numbers today, 2 in total.").waitFor();
  await button(page, "Export to Google Doc").click();
  await button(page, "Open Google Doc").waitFor();
  await page.keyboard.press("Escape");
  await openWork(page, /· Conversion audit/);
  await page.getByText("High: 2 Primary actions share the").waitFor();
  await page.getByRole("link", { name: "Google Doc" }).waitFor();
  // As with a popup, the wait has to begin before the click.
  const saved = page.waitForEvent("download");
  await button(page, "Download .docx").click();
  expect((await saved).suggestedFilename()).toMatch(/\.docx$/);

  await openChip(page, /^Performance/);
  await chooseAccount(page, /^Acme/);
  await button(page, "Review the account").click();
  await openWork(page, /^Google Ads · Acme/);
  await page.getByRole("row", { name: "Search | Brand | US $1,234.50 $4,938.00 4.00x" }).waitFor();
  await button(page, "Export to Google Doc").click();
  // The campaign's name contains the character that separates the cells of a Markdown table. It
  // has to be escaped, or "Search | Brand | US" would become three cells and shift the figures.
  // The last figure is the value divided by the cost: 4,938.00 / 1,234.50 = 4.00.
  const figures = "| Search \\| Brand \\| US | $1,234.50 | $4,938.00 | 4.00x |";
  await agentEvent(sandbox.agentDir, "print", ({ prompt }) => String(prompt).includes(figures));
  await page.getByLabel("Email it to").fill("ana@shop.example");
  await button(page, "Save a draft").click();
  await page.getByText("Saved as a Gmail draft.").waitFor();
  const [draft] = google.drafts.messages();
  // The parts of the draft are in base64url, first the plain text and then the HTML. A missing
  // part becomes an empty text, which fails the checks below.
  const [plain, html] = (draft?.payload.parts ?? []).map(({ body }) =>
    Buffer.from(body?.data ?? "", "base64url").toString(),
  );
  expect(plain).toContain("Blended ROAS 2.66x across 2 campaigns.");
  // In the HTML the name has to appear without the backslashes of the Markdown table.
  expect(html).toMatch(/>Search \| Brand \| US<.*>\$1,234\.50<.*>\$4,938\.00<.*>4\.00x</);
  expect(google.requests.filter(({ path }) => path.includes("send"))).toEqual([]);
});

it("builds campaigns only once, and explains after a crash where to check them", async () => {
  const { sandbox, serve } = await openAdsTeam();
  steerAgent(sandbox.agentDir, { printAnswers: Object.values(adsAnswers) });
  const server = await serve();
  const page = await openCoworkPage(server.url);
  await openChip(page, /^Set up/);
  await page.getByLabel("Google account").selectOption("bo@agency.example");
  await chooseAccount(page, /^Zeta/);
  await page.getByLabel("What are we building").fill("Adjustable beds");
  const words = page.getByLabel("Keywords the client wants");
  await words.fill("my own");
  // Only the first of the two keywords is marked as commercial, so the form counts one worth
  // bidding and takes over "adjustable bed" alone.
  const file = join(sandbox.home, "export.csv");
  writeFileSync(
    file,
    "Keyword,Volume,CPC,Commercial\nadjustable bed,2400,2.10,yes\nhow to sleep,900,0.10,no",
  );
  await page.locator("input[type=file]").setInputFiles(file);
  await page.getByText("1 worth bidding").waitFor();
  // The import replaces what the user typed, so "Undo" has to bring back exactly "my own".
  expect(await words.inputValue()).toBe("adjustable bed");
  await button(page, "Undo").click();
  expect(await words.inputValue()).toBe("my own");
  await page.locator("input[type=file]").setInputFiles(file);
  await page.getByText("1 worth bidding").waitFor();
  // Closes the form and opens it again without filling in anything. The plan below can only be
  // made if the form has kept its input.
  await page.keyboard.press("Escape");
  await openChip(page, /^Set up/);
  await button(page, "Plan the build").click();
  await openWork(page, /^Google Ads build · Zeta/);
  await page.getByText("2,400 searches a month at $2.10 a click").waitFor();

  const other = await openPage(server.url, { beside: page });
  await openWork(other, /^Google Ads build · Zeta/);
  // The agent gets an order that never completes, so the build is still going on when the server
  // is killed.
  const slow = { ...adsAnswers.build, orders: ["until: never"] };
  steerAgent(sandbox.agentDir, { printAnswers: [slow, adsAnswers.review] });
  // Brings both windows to the question before either of them confirms. If one confirmed earlier,
  // the other might already show the running build, and the double start wouldn't be tested.
  for (const window of [page, other]) {
    await button(window, "Build it (paused)").click();
    await window
      .getByText("Create 2 campaign(s) in Zeta (234-567-8901), paused, at $25/day + $15/day?")
      .waitFor();
  }
  for (const window of [page, other]) await button(window, "Create them paused").click();
  // The process id is kept because the agent outlives the server that started it, and the checks
  // after the restart need to know whether it is still alive.
  const builder = (await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until")).pid;
  // This window clicked second. It has to show the build that is already running instead of
  // starting one.
  await other.getByText("Building the campaigns, paused.").waitFor();
  const range = { start: "2026-05-01", end: "2026-05-14" };
  // Requested while the build is running, so that the restart finds a review that hasn't begun.
  const review = await server.api.ads.startReview.mutate({ ...ACME, ...range });
  const items = await server.api.coworker.listItems.query();
  // Two confirmations, but one build.
  expect(items.filter(({ title }) => title.includes("Google Ads built"))).toHaveLength(1);
  for (const window of [other, page]) await window.close();

  await server.kill();
  const next = await serve();
  const again = await openCoworkPage(next.url);
  await openWork(again, /· Google Ads built/);
  await again.getByText("It did not finish.").waitFor();
  await again
    .getByText(`Look for new paused ones in account ${ZETA.accountId} before you run it again.`)
    .waitFor();
  // `count` doesn't wait, so this makes sense only after the texts above have appeared. Each of
  // these phrases would mislead the user, as the agent may have created some campaigns before the
  // end.
  expect(await again.getByText(/Nothing was created|Creating the campaigns|Start it again/).count()).toBe(0);

  // The agent of the killed server is still working. It must end before anything else happens in the account.
  expect(isAlive(builder)).toBe(true);
  // The review had to wait for the build. It doesn't start any more, and its item says so.
  const ofReview = async () =>
    (await next.api.coworker.listItems.query()).find(({ id }) => id === review.itemId);
  // The review may simply be started again, whereas the build above first asks the user to look at
  // the account.
  await expect.poll(async () => (await ofReview())?.error, { timeout: 30_000 }).toMatch(/Start it again\.$/);
  const { jobId } = await next.api.ads.startReview.mutate({ ...ACME, ...range });
  await expect
    .poll(async () => (await next.api.ads.review.query({ jobId })).status, { timeout: 30_000 })
    .toBe("done");
  // Together with the check above, this shows that the agent ended between the restart and the end
  // of the new review.
  expect(isAlive(builder)).toBe(false);

  // The question stays the same after the user has archived the build.
  const build = items.find(({ title }) => title.includes("Google Ads built"));
  // `items` was read before the kill, so this also relies on the item keeping its id across the
  // restart.
  await next.api.coworker.archiveItem.mutate({ id: build?.id ?? "" });
  await again.reload();
  await openWork(again, /^Google Ads build · Zeta/);
  await again.getByText(/^A build was started on /).waitFor();
  // The first build may have created campaigns, so the confirmation has to warn of duplicates.
  await button(again, "Build it again").click();
  await again.getByText(/the account may have these campaigns twice/).waitFor();
});

it("creates a card for each prospect, even without Chrome", async () => {
  // No browser exists at this path. Only the ads chips need one, so "Performance" has to say so
  // while "Outbound" still works.
  const { own, serve } = await openAdsTeam({ env: { PLENARA_BROWSER: "/nowhere/chrome" } });
  // With a main branch named `master`, the last check can tell whether the name comes from the
  // repository or is just assumed to be "main".
  await git(own, "branch", "--move", "master");
  const { api, url } = await serve();
  await api.project.add.mutate({ repoPath: own, name: "Prospects" });
  const page = await openCoworkPage(url);
  await openChip(page, /^Performance/);
  await page.getByText("Google Ads needs Google Chrome on this computer.").waitFor();
  await page.keyboard.press("Escape");

  await openChip(page, /^Outbound/);
  // The six texts below and the project, which is chosen later, make seven.
  await page.getByText("7 still to answer").waitFor();
  // The keys are the labels of the fields. The prospects go in one per line, from shop1 to shop9,
  // and the sender also has two lines, so line breaks have to survive closing the form.
  const answers = {
    Prospects: Array.from({ length: 9 }, (_, at) => `https://shop${at + 1}.example`).join("\n"),
    "Credibility hook": "Two miles away",
    Sender: "Ana\nAgency",
    Mailbox: "ana@agency.example",
    "Preview host": "https://previews.example",
    Disclaimer: "A concept",
  };
  for (const [label, text] of Object.entries(answers))
    await page.getByLabel(label, { exact: true }).fill(text);
  await page.keyboard.press("Escape");
  await openChip(page, /^Outbound/);
  // Matches only if the focused element and the field for the prospects are the same one.
  await page
    .locator(":focus")
    .and(page.getByLabel("Prospects", { exact: true }))
    .waitFor();
  for (const [label, text] of Object.entries(answers)) {
    expect(await page.getByLabel(label, { exact: true }).inputValue()).toBe(text);
  }
  await page.getByText("Search projects…").click();
  await page.getByRole("option", { name: "Prospects" }).click();
  await button(page, "Create 9 cards").click();
  await page.getByText("9 cards are in the Backlog of Prospects.").waitFor();
  // The form keeps everything except the prospects, because the next batch goes to others.
  await openChip(page, /^Outbound/);
  // Only the prospects are missing now, which means that the chosen project was kept as well.
  await page.getByText("1 still to answer").waitFor();
  // The later `Prospects` overrides the one from `answers`, so that field is expected to be empty
  // and the others unchanged.
  for (const [label, text] of Object.entries({ ...answers, Prospects: "" }))
    expect(await page.getByLabel(label, { exact: true }).inputValue()).toBe(text);
  await page.keyboard.press("Escape");
  await button(page, "Open the board").click();
  await page.getByText("shop9.example · outreach").first().waitFor();
  const [project] = await api.project.list.query();
  const slug = project?.slug ?? "";
  const cards = await api.board.getCards.query({ slug });
  expect(cards.map(({ title }) => title)).toContain("shop9.example · outreach");
  const cardId = cards.find(({ title }) => title.startsWith("shop1."))?.id ?? "";
  await api.session.start.mutate({ slug, cardId });
  // The base branch is polled for, because it may be written to the card only after the call to
  // start the session has returned.
  await expect
    .poll(async () => (await api.board.getCards.query({ slug })).find(({ id }) => id === cardId)?.baseRef)
    .toBe("master");
});
