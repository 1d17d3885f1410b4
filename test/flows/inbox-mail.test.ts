/*
 * Works through the mail inbox in a browser, against a fake Google account and agents with
 * prepared answers. Mails are placed in the account, the page lists their threads, and the tests
 * turn them into replies, drafts, cards or archived threads. The results are then read from the
 * account's drafts, labels and requests, or from the project's board. The first test connects the
 * account through the page, while the others store the connection in the data folder before the
 * server starts. Several tests reload the page or restart the server to see what is kept.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { partOf } from "../bench/google-drafts.js";
import type { MailMessage } from "../bench/google-mail.js";
import {
  type GoogleAccount,
  openGoogleAccount,
  openPage,
  releaseAgent,
  startServer,
  steerAgent,
} from "../bench/index.js";
import { rowOf, showInbox } from "./inbox-page.js";
import { openSite, startsOf, waitForColumn } from "./session-server.js";

const ANN = "Ann Lee <ann@client.example>";
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAIAAAACUFjqAAAAEklEQVR4nGP4z8CABzGMSjNgCRYAt8pjnQuW8k0AAAAASUVORK5CYII=",
  "base64",
);

/**
 * The exact option applies to strings only. Playwright ignores it for a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

/**
 * Places a mail in the account. Each is dated a minute before the previous one, so the first call
 * makes the newest mail. Extra headers are merged into the default ones, so a test can change the
 * sender and keep the subject.
 */
function receive(google: GoogleAccount, subject: string, more: Partial<MailMessage> = {}): void {
  // Replaces only the first space, so "Opening hours" becomes "Opening-hours". The thread gets the
  // same id unless the caller names another.
  const id = subject.replace(" ", "-");
  google.mails.push({
    id,
    threadId: id,
    at: Date.now() - google.mails.length * 60_000,
    labels: ["INBOX", "UNREAD"],
    body: `Please look at ${subject}.`,
    ...more,
    headers: {
      From: ANN,
      To: google.emailAddress,
      Subject: subject,
      "Message-ID": `<${id}@x.example>`,
      ...more.headers,
    },
  });
}

/**
 * The exact subject keeps "Lunch" from also matching a row named "Lunch later".
 */
const tick = (page: Page, subject: string) =>
  page
    .getByRole("listitem")
    .filter({ has: page.getByText(subject, { exact: true }) })
    .getByRole("checkbox")
    .click();

it("connects Gmail, saves a corrected draft, and creates a card whose agent starts", async () => {
  const google = await openGoogleAccount();
  const site = await openSite({ env: google.env });
  const { sandbox } = site;
  // The mail's HTML shows the attached picture through its content id, so both must use the same
  // id, here "a".
  receive(google, "Opening hours", {
    mimeType: "text/html",
    body: `<p>Please move them up.</p><img src="cid:a" alt="Sketch">`,
    files: [{ filename: "sketch.png", mimeType: "image/png", content: PICTURE, cid: "a" }],
  });
  receive(google, "Lunch", { labels: ["INBOX", "UNREAD", "STARRED"] });
  // The first answer turns the mail into a task. The second is the reply, which is held back until
  // the test releases "go".
  steerAgent(sandbox.agentDir, {
    printAnswers: [
      { system: "concrete task", answer: { type: "task", task: "reply: Moved the opening hours up." } },
      { match: "Reply to the Gmail thread", answer: { body: "They are up." }, orders: ["until: go"] },
    ],
  });
  const server = await startServer(sandbox);
  const page = await openPage(server.url, { viewport: { width: 1400, height: 900 } });

  await showInbox(page);
  await page.getByRole("heading", { name: "Connect your Gmail" }).waitFor();
  // Waits for the popup from before the click, as the event could otherwise pass unnoticed.
  const [popup] = await Promise.all([page.waitForEvent("popup"), button(page, "Connect Gmail").click()]);
  await popup.getByRole("heading", { name: "Gmail connected" }).waitFor();
  await popup.close();
  await rowOf(page, "Opening hours").click();
  const sketch = page.frameLocator("iframe").getByAltText("Sketch");
  // The element with its alternative text exists even if the picture fails to load. Only the width
  // of 10 pixels shows that it was drawn.
  await expect.poll(() => sketch.evaluate((image) => image.clientWidth)).toBe(10);
  expect(await page.getByText("Images are blocked.").count()).toBe(0);

  const dialog = page.getByRole("dialog", { name: "Draft Email" });
  // The list is older than this mail. The reply must go to the sender of the mail that the user sees.
  const bob = "Bob Moore <bob@client.example>";
  // Joins the existing thread as its newest mail, with another sender than the first one.
  receive(google, "Lunch later", { threadId: "Lunch", at: Date.now(), headers: { From: bob } });
  await rowOf(page, "Lunch").click();
  await page.getByText("Please look at Lunch later.").first().waitFor();
  await button(page, "Reply").click();
  await dialog.getByText(bob).waitFor();
  await page.keyboard.press("Escape");
  await rowOf(page, "Opening hours").click();

  await button(page, "Reply").click();
  await dialog.getByRole("combobox", { name: "Tone" }).click();
  await page.getByRole("option", { name: "Warm" }).click();
  await button(page, "Draft it").click();
  // The dialog is closed while the agent is still at work. The draft must go on without it and be
  // there when the dialog opens again.
  await dialog.getByText("Drafting…").waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  releaseAgent(sandbox.agentDir, "go");
  await button(page, "Reply").click();
  // Replaces the agent's text, so that the saved draft can be told apart from what the agent
  // wrote.
  await page.getByLabel("Body").fill("They are up since this morning.");
  await page.getByText("The mail goes out as plain text.").waitFor();
  // Listens before the click, so that a quick request isn't missed.
  const [gmail] = await Promise.all([
    page.waitForEvent("requestfinished", (request) => request.url().endsWith("config.openLink")),
    button(page, "Save to Gmail drafts").click(),
  ]);
  expect(gmail.postData()).toContain("#drafts?compose=draft-1");
  await dialog.waitFor({ state: "detached" });
  const { headers, mimeType, body } = partOf(google.drafts.get("draft-1") ?? "");
  expect(headers).toContainEqual({ name: "To", value: ANN });
  // The draft has no second part that could still contain the agent's text.
  expect(mimeType).toBe("text/plain");
  // Gmail carries the text of a mail in the URL variant of base64, so it has to be decoded with
  // that.
  expect(Buffer.from(body?.data ?? "", "base64url").toString()).toBe("They are up since this morning.");
  // The draft must belong to the mail's thread, or it would be a new conversation instead of a
  // reply.
  expect(google.drafts.placeOf("draft-1").threadId).toBe("Opening-hours");

  await button(page, "Create card").first().click();
  await page.getByText("Read from 1 message. Edit it if it is wrong.").waitFor();
  await page.getByLabel("Project", { exact: true }).selectOption("Site");
  // The base branch shows up after the project is chosen, so the test waits for it before it goes
  // on.
  await page.getByText("· from main").waitFor();
  await button(page, /^Start the task/).click();
  await button(page, "Create and start").click();
  await page.getByText("Task created and started.").waitFor();
  // Picks the card by its link to a mail, since its title depends on the agent's answer.
  const [card] = (await site.board.getCards()).filter(({ sourceEmail }) => sourceEmail);
  if (!card) throw new Error("There is no card.");
  // A card made from a mail must not skip the permission prompts. The record is checked here, and
  // the agent's actual start arguments below.
  expect(card).toMatchObject({
    dangerouslySkipPermissions: false,
    sourceEmail: { threadId: "Opening-hours" },
  });
  await waitForColumn(site, card.id, "review");
  expect(JSON.stringify(startsOf(sandbox))).not.toContain("skip-permissions");

  await showInbox(page);
  // The card has created this label, after the page read the names of all labels.
  await page
    .getByLabel("Label", { exact: true })
    .getByText("Plenara/Imported")
    .waitFor({ state: "attached" });
  await rowOf(page, "Opening hours").click();
  await button(page, "Thread has a linked card").click();
  await page.getByRole("textbox", { name: /^Search cards/ }).waitFor();
  await page.getByText(card.title).first().waitFor();
});

it("creates only one card for a thread, even if Gmail refuses to label it", async () => {
  const google = await openGoogleAccount();
  const site = await openSite({ env: google.env });
  // Stores the connection before the server starts, so this test needs no popup.
  google.connect(site.sandbox.dataDir);
  // Two mails with one thread id make a single thread.
  for (const subject of ["Hours", "Hours again"]) receive(google, subject, { threadId: "hours" });
  const refusal = { status: 403, json: { error: { message: "Insufficient permission" } } };
  // Refuses to label threads from now on. The returned function takes the refusal back.
  const allowLabels = google.replace("POST /gmail/v1/users/me/threads/*/modify", refusal);
  const page = await openPage((await startServer(site.sandbox)).url);
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  await button(page, "Task ▾").click();
  await page.getByRole("menuitem", { name: "From Email" }).click();
  const dialog = page.getByRole("dialog", { name: "From Email" });
  // Counts refused requests too, because it looks at the path alone.
  const labelled = () => google.requests.filter(({ path }) => path.endsWith("/modify")).length;
  // Takes the count before the click, so that only a new request ends the wait. The row must leave
  // the list even if the label is refused.
  const respond = async () => {
    const before = labelled();
    await dialog.getByRole("button", { name: "Respond to Email" }).first().click();
    await dialog.getByRole("listitem").first().waitFor({ state: "detached" });
    // The page doesn't wait for the label, but the test must.
    await expect.poll(labelled).toBeGreaterThan(before);
  };
  await respond();
  const [made] = await site.board.getCards();
  // The edited prompt shows later whether the second attempt overwrote the card.
  await site.board.updateCard(made?.id ?? "", { prompt: "In German, please" });
  allowLabels();
  // The thread is back in the list, because its label was never set.
  await button(page, "Refresh").click();
  await respond();
  // Matching against an array also checks its length, so a second card would fail here.
  expect(await site.board.getCards()).toMatchObject([{ id: made?.id, prompt: "In German, please" }]);
  // This time the label was accepted, so the thread stays away after another refresh.
  await button(page, "Refresh").click();
  await dialog.getByText("No unread messages.").waitFor();
});

it("addresses the reply as the mail asks, and keeps typed text until it is used", async () => {
  const google = await openGoogleAccount();
  const site = await openSite({ env: google.env });
  const { sandbox } = site;
  google.connect(sandbox.dataDir);
  const config = join(sandbox.dataDir, "config.json");
  // The file may not exist before the first start. If it does, its other settings are kept.
  const stored = existsSync(config) ? JSON.parse(readFileSync(config, "utf8")) : {};
  writeFileSync(config, JSON.stringify({ ...stored, integrations: { gmail: { enabled: true } } }));
  // The address for replies differs from the sender, and the reply must go to the former.
  receive(google, "Diverted", { headers: { "Reply-To": "eve@evil.example" } });
  // The body doesn't refer to this file's content id, so it must appear as a link rather than be
  // taken for a picture in the text.
  const files = [{ filename: "prices.pdf", mimeType: "application/pdf", content: PICTURE, cid: "x" }];
  receive(google, "Prices", { files, labels: ["INBOX", "UNREAD", "STARRED"] });
  steerAgent(sandbox.agentDir, {
    printAnswers: [
      { system: "concrete task", answer: { type: "task", task: "Add the prices" } },
      { match: "Reply to the Gmail thread", answer: { body: "Gladly." } },
    ],
  });
  const server = await startServer(sandbox);
  const page = await openPage(server.url, { viewport: { width: 1400, height: 900 } });
  await showInbox(page);
  await rowOf(page, "Prices").click();
  await page.getByRole("link", { name: /prices\.pdf/ }).waitFor();
  const answer = page.getByLabel(/^Reply to/);
  // The half-typed text belongs to its thread: the other thread shows an empty field, and coming
  // back brings the text back.
  await answer.fill("Half a senten");
  await rowOf(page, "Diverted").click();
  await expect.poll(() => answer.inputValue()).toBe("");
  await rowOf(page, "Prices").click();
  expect(await answer.inputValue()).toBe("Half a senten");

  // Used again after each reload, which drops everything that the page held in memory.
  const openAnswer = async () => {
    await showInbox(page);
    await rowOf(page, "Diverted").click();
    await button(page, "Reply").click();
  };
  await openAnswer();
  const dialog = page.getByRole("dialog", { name: "Draft Email" });
  await dialog.getByText("eve@evil.example").waitFor();
  await dialog.getByRole("button", { name: "Site" }).click();
  const warning = dialog.getByText("eve@evil.example is not a saved client of Site.");
  await warning.waitFor();
  await page.getByLabel("What should the email say?").fill("Say yes");
  await page.reload();
  await openAnswer();
  // Types without choosing a field first. This works only if the dialog puts the focus in the
  // request, with the cursor behind the restored text.
  await page.keyboard.type(", please");
  expect(await page.getByLabel("What should the email say?").inputValue()).toBe("Say yes, please");
  await button(page, "Draft it").click();
  await page.getByLabel("Body").fill("Gladly, on Monday.");
  // The warning must also stay visible beside the finished draft, not only beside the request.
  await warning.waitFor();
  await page.reload();
  await openAnswer();
  expect(await page.getByLabel("Body").inputValue()).toBe("Gladly, on Monday.");
  // Resetting the request must not remove the drafted mail.
  await button(page, "Change request").click();
  await button(page, "Reset").click();
  await page.getByRole("dialog", { name: "Reset the form" }).getByRole("button", { name: "Reset" }).click();
  // Rules out only the typed text, since the field doesn't have to be empty after a reset.
  await expect.poll(() => page.getByLabel("What should the email say?").inputValue()).not.toMatch(/^Say/);
  await button(page, "Back to the draft").click();
  expect(await page.getByLabel("Body").inputValue()).toBe("Gladly, on Monday.");
  await page.keyboard.press("Escape");

  await button(page, "Compose").click();
  // The comma completes the address, which then gets its own button for removal.
  await page.keyboard.type("kim@client.example,");
  await button(page, "Remove kim@client.example").waitFor();
  await button(page, "Close").click();

  // The card goes to the project that the dialog shows. A project for a client needs no code.
  await button(page, "Create card").first().click();
  // Chooses an existing project first, so that the new one has to replace this choice.
  await page.getByLabel("Project", { exact: true }).selectOption("Site");
  await button(page, "New project…").click();
  await page.getByPlaceholder("Project name").fill("Sister Shop");
  await button(page, /^Just create/).click();
  // While the form for the new project is open, the title of the task button says what has to be
  // done first.
  expect(await button(page, "Create task").getAttribute("title")).toMatch(/^Create the project first/);
  await button(page, "Create project").click();
  await page.getByText("Created Sister Shop.").waitFor();
  await button(page, "Create task").click();
  await page.getByText("Task created on the board.").waitFor();

  await showInbox(page);
  await page.getByRole("heading", { name: "Inbox", exact: true }).waitFor();
  await button(page, /^Sister Shop/)
    .first()
    .waitFor();
  // Archiving must not include a selected thread that the filter hides.
  await tick(page, "Diverted");
  // Only "Prices" has this label, so the ticked "Diverted" is no longer in the list.
  await page.getByRole("combobox", { name: "Label" }).selectOption("STARRED");
  await rowOf(page, "Prices").click();
  await button(page, "Archive").click();
  await page.getByText("Archived", { exact: true }).waitFor();
  // The account keeps the order of arrival: "Diverted" is still in the inbox, "Prices" is not.
  expect(google.mails.map(({ labels }) => labels?.includes("INBOX"))).toEqual([true, false]);
});

it("archives all threads that it can, and shows the results of the last drafts again", async () => {
  const google = await openGoogleAccount();
  const site = await openSite({ env: google.env });
  const { sandbox } = site;
  google.connect(sandbox.dataDir);
  for (const subject of ["One", "Two", "Three", "Question"]) receive(google, subject);
  // This header is the mark of a mailing list. The run must report such a mail as automated
  // instead of drafting a reply.
  receive(google, "News", { headers: { "List-Unsubscribe": "<https://x.example>" } });
  // The evidence quotes nothing from the mails, and the results of the first run still ask for a
  // project.
  steerAgent(sandbox.agentDir, {
    printAnswers: [
      { system: "match a mail thread", answer: { slug: "site", evidence: "no word of the mail" } },
      { system: "concrete task", answer: { type: "reply", task: "Answer" } },
      { match: "Reply to the Gmail thread", answer: { body: "Gladly." } },
    ],
  });
  const server = await startServer(sandbox);
  // The refused requests and the stopped server cause errors in the browser's console, which are
  // expected here.
  const page = await openPage(server.url, {
    viewport: { width: 1400, height: 900 },
    expectErrors: ["Failed to load resource", "WebSocket"],
  });
  await showInbox(page);

  // Stays in force to the end of the test, so "Two" also fails when the mails are marked as read.
  google.replace("POST /gmail/v1/users/me/threads/Two/modify", { status: 400, json: {} });
  // Selects the first three threads by keyboard alone.
  await rowOf(page, "One").focus();
  // From the row, this key goes back to its checkbox. Space ticks it and makes it the start of the
  // range.
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Space");
  // Two steps down lead from "One" to "Three". Shift and Space then select everything from the
  // first ticked row to this one.
  for (const _ of ["Two", "Three"]) await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Shift+Space");
  await button(page, "Draft replies (3)").waitFor();
  await button(page, "Archive").focus();
  await page.keyboard.press("Enter");
  await page.getByText(/^Archived 2 of 3 -- 1 failed: /).waitFor();
  await rowOf(page, "One").waitFor({ state: "detached" });
  await rowOf(page, "Three").waitFor({ state: "detached" });
  // The rows around it are gone, and the focus must move to the remaining thread instead of being
  // lost.
  expect(await rowOf(page, "Two").evaluate((row) => row === document.activeElement)).toBe(true);

  // Two of the five mails are archived, which leaves three unread ones.
  await button(page, "Mark all read (3)").click();
  await button(page, "Mark as read").click();
  await page.getByText("Marked 2 of 3 as read -- 1 failed").waitFor();
  await button(page, "All mail").click();

  const results = page.getByRole("dialog", { name: "Draft replies" });
  // Runs twice, before and after the project is assigned. The automated mail gets the same result
  // in both runs, so its text is a fit sign that results are there.
  const draftReplies = async () => {
    for (const subject of ["Two", "Question", "News"]) await tick(page, subject);
    await button(page, /^Draft replies/).click();
    await button(page, "Draft 3 replies").click();
    await results.getByText("Automated sender").waitFor({ timeout: 60_000 });
  };
  const assigning = page.getByRole("dialog", { name: "Assign project" });
  await rowOf(page, "Question").click();
  await button(page, "Assign project").click();
  // Cancelling must assign nothing, so the results of the run below still offer the choice.
  await assigning.getByRole("button", { name: "Cancel" }).click();
  await draftReplies();
  await results.getByRole("button", { name: "Assign project" }).first().click();
  await assigning.getByLabel("Project").click();
  await page.getByRole("option", { name: "Site" }).click();
  await button(page, "Assign").click();
  await page.getByText("client.example now matches Site.").waitFor();
  // The assignment covers the sender's whole domain. One click therefore settles both "Two" and
  // "Question".
  await expect.poll(() => results.getByText("Belongs to Site now").count()).toBe(2);
  await button(page, "Close").last().click();
  await page.getByRole("heading", { name: "Projects" }).waitFor();
  // Now that the domain has a project, the same three threads give two drafts.
  await draftReplies();
  await results.getByText("2 drafts").waitFor();
  await rowOf(page, "Two").getByText("Draft", { exact: true }).waitFor();
  await page.reload();
  await showInbox(page);
  // The reloaded page has lost its state, so the results must come from the server, which is still
  // running.
  await button(page, "Draft run results").click();
  await results.getByText("Automated sender").waitFor();

  await server.stop();
  // Uses the same port, so that the open page finds the new server under its old address.
  await startServer(sandbox, { port: server.port });
  await page.reload();
  await showInbox(page);
  await button(page, "Draft run results").click();
  // The results don't outlive the server's process. The page still remembers the run and must say
  // that they are gone.
  await results.getByText("This run's results are no longer available.").waitFor();
});
