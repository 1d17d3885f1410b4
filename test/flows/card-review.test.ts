/*
 * Tests a card's screen in the browser, from comments and client feedback to publishing, changes
 * and assignees. Most tests open it through `openServedCard` with fixed answers, swap single
 * procedures to cause a late answer or a failure, and read `site.calls` to see what the page sent.
 * Answers are functions that run at each call, so a variable they read can change while the page
 * is open. One test uses a real server and repository instead, because it needs stored
 * dependencies and actual commits.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { showcaseOffNotice } from "../../server/sites/publish/showcase-outcome.js";
import { apiOf, git, openPage, startServer } from "../bench/index.js";
import { cardAnswers, openServedCard, servedCard } from "./card-page.js";
import { frameProjects, serveFrame } from "./frame-page.js";
import { HEBREW_OFFER, pricesAsRead } from "./reading-order.js";
import { openSite } from "./session-server.js";
import { openBoard } from "./terminal-page.js";

/**
 * The exact match keeps "Comment", which sends, apart from "Comments", which opens the tab.
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

it("sends a comment, and keeps text that was typed meanwhile or couldn't be sent", async () => {
  let answer: () => unknown = () => {};
  // The promise stays open until the test calls `answer`, which holds the sending state for as
  // long as the steps below need it. Before the first request, `answer` does nothing.
  const { site, page } = await openServedCard({
    "board.addComment": () => new Promise((done) => (answer = () => done({ id: 1 }))),
  });
  const field = page.getByPlaceholder("Add a comment... (Ctrl+Enter to send)");
  await button(page, "Comments").click();
  // Without a team cloud, the user has to know that before writing.
  await page.getByText("Voxbury sync is off, so comments can't be saved.").waitFor();
  expect(await page.getByText("Your name has not loaded").count()).toBe(0);
  await field.fill("First");
  await page.keyboard.press("Control+Enter");
  // Shows that the request is under way, so the text typed next really arrives during sending.
  await button(page, "Sending...").waitFor();
  await field.press("End");
  await page.keyboard.type(" and second");
  // The answer arrives while the field isn't on screen. The text must survive both the change of
  // tab and the success of a comment that no longer equals it.
  await button(page, "Details").click();
  answer();
  await button(page, "Comments").click();
  await button(page, "Comment").waitFor();
  expect(await field.inputValue()).toBe("First and second");

  site.procedures.set("board.addComment", () => {
    throw new Error("The cloud is away");
  });
  await button(page, "Comment").click();
  await page.getByText("Comment failed: The cloud is away").waitFor();
  const rail = page.getByRole("navigation", { name: "Tasks" });
  // Unsent text belongs to its card: the other card's field is empty, and the first card gets its
  // text back.
  await rail.getByText("Write the manual").click();
  await button(page, "Comments").click();
  expect(await field.inputValue()).toBe("");
  await rail.getByText("Homepage").click();
  await button(page, "Comments").click();
  expect(await field.inputValue()).toBe("First and second");

  site.procedures.set("board.addComment", () => ({ id: 2 }));
  await button(page, "Comment").click();
  await expect.poll(() => field.inputValue()).toBe("");
  // Three requests are expected: the one that succeeded late, the refused one, and the repeated
  // one. The refused text must be sent again unchanged.
  const sent = site.calls.filter(({ procedure }) => procedure === "board.addComment");
  expect(sent.map(({ input }) => Object(input).body)).toEqual([
    "First",
    "First and second",
    "First and second",
  ]);
});

it("shows Hebrew titles and comments in the order in which they are read", async () => {
  const comment = { id: 1, author_name: "Noa", body: HEBREW_OFFER, created_at: servedCard.createdAt };
  // The same text serves as a card's title and as a comment, so both places have to show 900
  // before 1,500.
  const { page } = await openServedCard({
    "board.getCards": () => [servedCard, { ...servedCard, id: "c2", title: HEBREW_OFFER }],
    "board.listComments": () => [comment],
  });
  const title = page.getByRole("navigation", { name: "Tasks" }).getByText("Basic");
  expect(await pricesAsRead(title)).toEqual(["900", "1,500"]);
  await button(page, "Comments").click();
  expect(await pricesAsRead(page.getByText(HEBREW_OFFER))).toEqual(["900", "1,500"]);
});

it("sends the selected threads of a client to the agent", async () => {
  const createdAt = new Date(Date.now() - 60_000).toISOString();
  const thread = (id: string, part = {}) => ({
    ...{ id, thread_root_id: null, status: "active", author_kind: "client", author_name: "Cleo" },
    ...{ created_at: createdAt, body: `Words of ${id}`, ...part },
  });
  // Two of these four can be selected: t1 and t2. t3 is resolved, and r1 is a reply that belongs
  // to t1 through `thread_root_id`.
  const comments = [
    thread("t1", { loc_element_text: "Our bread" }),
    thread("t2", { files: [{ id: "f1", name: "logo.png", bytes: 2048 }] }),
    thread("t3", { status: "resolved" }),
    thread("r1", { thread_root_id: "t1", author_kind: "team", author_name: "Ann" }),
  ];
  const { site, page } = await openServedCard(
    {
      "review.comments": () => comments,
      "review.takeDown": (input) => {
        // Changes the array in place, because `comments` is a constant that `review.comments`
        // returns at each call.
        comments.splice(0, comments.length, ...comments.filter((one) => one.id !== Object(input).id));
      },
      "review.reply": () => ({}),
      "review.applyThreads": (input) => ({ threadCount: Object(input).threadIds.length }),
    },
    { fields: { previewClientSlug: "acme", previewVersion: 2 } },
  );
  // Installed before the tab is opened, so that the timer which refreshes the threads runs on the
  // controlled clock and `fastForward` can trigger it.
  await page.clock.install();
  await button(page, "Feedback").click();
  await page.getByText("Words of r1").waitFor();
  await page.getByText('on "Our bread"').waitFor();
  // `all` doesn't wait for elements. The waits above make sure that the threads are there before
  // the boxes are collected.
  for (const box of await page.getByLabel("Select for Apply with Claude").all()) await box.check();
  await page.getByText("2 threads selected").waitFor();
  const reply = page.getByPlaceholder("Reply as the team").first();
  await reply.fill("On ");
  // A colleague resolves the thread while the user writes a reply.
  comments[0] = thread("t1", { status: "resolved" });
  // Lets a refresh come due. t1 is now resolved and leaves the selection, but the half-written
  // reply has to stay and keep the focus, since the next keys are typed without a click.
  await page.clock.fastForward(11_000);
  await page.getByText("2 threads selected").waitFor({ state: "detached" });
  await page.keyboard.type("it");
  comments[0] = thread("t1");
  await page.clock.fastForward(11_000);
  // t1 is selected again without a new click, so the selection outlasts a thread's short absence.
  await page.getByText("2 threads selected").waitFor();
  await page.keyboard.press("Control+Enter");
  await expect.poll(() => page.getByPlaceholder("Reply as the team").first().inputValue()).toBe("");

  // The first comment by Cleo is t1. Removing it must also take it out of the selection, which
  // leaves t2 alone to be sent to the agent.
  await button(page, "Remove comment by Cleo").first().click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove", exact: true }).click();
  await page.getByText("1 thread selected").waitFor();
  await button(page, "Apply with Claude").click();
  await page.getByText("Started a revision session for 1 thread.").waitFor();
  // The page returns to the tab where the agent works.
  await page.getByRole("textbox", { name: "Prompt" }).waitFor();
  const inputOf = (name: string) => site.calls.find(({ procedure }) => procedure === name)?.input;
  // "On it" joins the words typed before and after the refreshes, which proves that neither
  // refresh reset the field.
  expect(inputOf("review.reply")).toMatchObject({ threadRootId: "t1", clientSlug: "acme", body: "On it" });
  expect(inputOf("review.applyThreads")).toMatchObject({ designCardId: "c1", version: 2, threadIds: ["t2"] });
});

it("shows the comments on earlier versions, including resolved ones", async () => {
  // The threads belong to the client "bolt", while the card now names "acme". A reply has to go to
  // the thread's own client and version, not to the card's.
  const thread = (version: number, status: string, body: string) => ({
    ...{ id: `t${version}`, thread_root_id: null, status, author_kind: "client", author_name: "Cleo" },
    ...{ created_at: new Date().toISOString(), body, design_card_id: "c1", version, client_slug: "bolt" },
  });
  const threads = [thread(1, "resolved", "As it was"), thread(2, "active", "Leave it")];
  const { site, page } = await openServedCard(
    {
      "review.comments": (input) => threads.filter(({ version }) => version === Object(input).version),
      "review.inbox": (input) => threads.filter(({ status }) => input || status === "active"),
      "review.reply": () => ({}),
    },
    { fields: { previewClientSlug: "acme", previewVersion: 3 } },
  );
  await button(page, "Feedback").click();
  await page.getByText("No client feedback threads yet on v3.").waitFor();
  // Version 1 has no open thread, so it is reached through "All versions" further down, while
  // version 2 is offered at once with its count.
  await button(page, "v2 · 1 open").click();
  await page.getByText("Leave it").waitFor();
  await page.getByPlaceholder("Reply as the team").fill("We do");
  await page.keyboard.press("Control+Enter");
  const replied = () => site.calls.find(({ procedure }) => procedure === "review.reply")?.input;
  await expect.poll(replied).toMatchObject({ version: 2, clientSlug: "bolt" });
  await button(page, "All versions").click();
  await button(page, "v1").click();
  await page.getByText("As it was").waitFor();
  await button(page, "v3").click();
  await page.getByText("No client feedback threads yet on v3.").waitFor();
});

it("publishes a design by keyboard, and keeps the typed fields if that is refused", async () => {
  const refusal =
    "This design did not reach the shared repo, so it was not published: you may not write to it.";
  // The card was last published as version 3, but the client's next version is 7. The dialog must
  // use the 7 from the server, not 3 + 1.
  const { site, page } = await openServedCard(
    {
      "connections.gates": () => ({
        gates: { designPublishing: { on: true } },
        designsPublicUrl: "https://designs.example.test/",
      }),
      "board.nextClientVersion": () => ({ version: 7 }),
      "board.publishPreview": () => {
        throw new Error(refusal);
      },
    },
    { fields: { previewVersion: 3, previewClientSlug: "acme", previewUrl: "https://x.example.test" } },
  );
  await button(page, "Republish").click();
  const dialog = page.getByRole("dialog", { name: "Publish v7" });
  // The address is made of the host from `designsPublicUrl`, the client's slug and the next
  // version.
  await dialog.getByText("Publishes to designs.example.test/acme/v7/").waitFor();
  const title = dialog.getByLabel("Showcase title");
  // The title has to have the focus by itself, because the next keys are typed without a click.
  await expect.poll(() => title.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.type("Front page");
  await page.keyboard.press("Enter");
  // Enter with the client and author still missing must send nothing. The counts further down rely
  // on this too, as they expect the first request to be the complete one.
  expect(site.calls.some(({ procedure }) => procedure === "board.publishPreview")).toBe(false);
  await dialog.getByLabel("New client").fill("Äcme");
  await dialog.getByLabel("Your name").fill("Ann Lee");
  await title.press("Enter");
  await dialog.getByText(refusal).waitFor();
  await dialog.getByText("This has to be fixed before it can publish.").waitFor();
  // The password has three cases. An untouched field leaves `reviewPassword` out of the request,
  // this box sends it as "", and a typed one is sent as it is.
  await dialog.getByRole("checkbox", { name: /^No password/ }).check();
  await title.press("Enter");
  const published = () => site.calls.filter(({ procedure }) => procedure === "board.publishPreview");
  await expect.poll(() => published().length).toBe(2);
  // `filter` and `map` build a new array here, so `sent` stays at these two requests when a third
  // follows.
  const sent = published().map(({ input }) => input);
  expect(sent[1]).toMatchObject({ reviewPassword: "" });
  await dialog.getByRole("checkbox", { name: /^No password/ }).uncheck();
  await dialog.getByLabel("Review password").fill("secret");
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  expect(sent[0]).toMatchObject({
    ...{ previewTitle: "Front page", author: "Ann Lee", clientSlug: "acme", mode: "new" },
    clientName: "Äcme",
    publishWithoutRepo: false,
  });
  // Without a choice, the client keeps the password that is already set.
  expect(sent[0]).not.toHaveProperty("reviewPassword");
  // The dialog must still have the typed password, because an empty field would keep the client's old one.
  await button(page, "Republish").click();
  expect(await dialog.getByLabel("Review password").inputValue()).toBe("secret");
  // The typed password is only for this client, even if publishing was refused. Another client's field is empty.
  await dialog.getByLabel("Review password").fill("sesame");
  await title.press("Enter");
  await expect.poll(() => published().length).toBe(3);
  await button(page, "Publish v7").waitFor();
  // Typing another client's name must empty the password field, so that one client's password
  // can't be sent for another.
  await dialog.getByLabel("New client").fill("Bolt");
  expect(await dialog.getByLabel("Review password").inputValue()).toBe("");
  await dialog.getByLabel("New client").fill("Äcme");
  // A full load clears the page's memory. The title and client come back after it, but the
  // password must not.
  await page.goto(`${site.url}/?openCard=site/${servedCard.id}`);
  await button(page, "Republish").click();
  await expect.poll(() => title.inputValue()).toBe("Front page");
  expect(await dialog.getByLabel("New client").inputValue()).toBe("Äcme");
  expect(await dialog.getByLabel("Review password").inputValue()).toBe("");
  // Now publishing succeeds, but the answer says that the showcase is off. The page then has to
  // offer the way to that setting.
  site.procedures.set("board.publishPreview", () => ({ version: 7, showcaseDisabled: showcaseOffNotice() }));
  await button(page, "Publish v7").click();
  await button(page, "Settings → Brand → Showcase").waitFor();
});

it("previews a design's pages, and copies the link where its client can comment", async () => {
  const { page } = await openServedCard(
    {
      "project.get": (input) => ({ ...Object(cardAnswers["project.get"]?.(input)), name: "Vediza DAV" }),
      "connections.gates": () => ({ gates: {}, reviewBaseUrl: "https://review.example.test" }),
      "coworker.dnaPreview": () => ({
        ready: true,
        base: "output/acme/",
        pages: [{ file: "index.html", name: "Home" }],
      }),
      "coworker.listDeployedSites": () => [{ id: "s1", status: "deployed", liveUrl: "https://acme.example" }],
    },
    {
      fields: {
        ...{ previewVersion: 3, previewClientSlug: "acme", previewUrl: "https://x.example.test" },
        siteId: "s1",
      },
      permissions: ["clipboard-read", "clipboard-write"],
      expectErrors: ["404"],
    },
  );
  await page.getByText("changes only when you press Deploy in Sites.").waitFor();
  await button(page, "Copy review link").click();
  // Polled because the clipboard is written some time after the click. The link is the review
  // address plus the client's slug and the published version, 3.
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toBe("https://review.example.test/acme/v3");
  // The listener is set up before the click, since the request could otherwise go out before
  // anyone waits for it. Only its address matters here: the card's id, then `base`, then the
  // page's file.
  const pages = page.context().waitForEvent("request", (request) => request.url().includes("/dna-preview/"));
  await button(page, "Preview").click();
  expect((await pages).url()).toMatch(/\/c1\/output\/acme\/index\.html$/);
});

it("links from a client's comment to the design's card, unless that was deleted", async () => {
  const notes = (designCardId: string) => JSON.stringify({ designLink: { designCardId, version: 1 } });
  // The links form a chain: c1 points to c2, and c2 points to "gone", which isn't in the map and
  // so is answered with null. One test thereby covers a link that works and one whose target was
  // deleted.
  const cards = new Map([
    ["c1", { ...servedCard, notes: notes("c2") }],
    ["c2", { ...servedCard, id: "c2", title: "Write the manual", notes: notes("gone") }],
  ]);
  const { page } = await openServedCard({
    "project.get": (input) => ({ ...Object(cardAnswers["project.get"]?.(input)), name: "Vediza DAV" }),
    "board.getCard": (input) => cards.get(Object(input).cardId) ?? null,
  });
  await button(page, "Open the design's card").click();
  await page.getByRole("heading", { name: "Write the manual", exact: true, level: 2 }).waitFor();
  await page.getByText("Client feedback:").waitFor();
  // `count` reads the page at once. Without the waits for this button and the label above, the
  // zero counts below could pass just because the card was still loading.
  await button(page, "More ▾").waitFor();
  for (const name of ["Open the design's card", "Publish Preview", "Start Task"])
    expect(await button(page, name).count()).toBe(0);
});

it("leaves enough room for the card in a narrow window", async () => {
  const { page } = await openServedCard({}, { viewport: { width: 700, height: 900 } });
  const title = (name: string) => page.getByRole("heading", { name, exact: true, level: 2 });
  // This title stands in the task list while the first card is open, so its presence tells whether
  // the list is expanded.
  const other = page.getByRole("navigation", { name: "Tasks" }).getByText("Write the manual");
  await button(page, "Expand task list").click();
  await other.waitFor();
  // Escape must close the list alone. The card behind it has to stay open.
  await page.keyboard.press("Escape");
  await other.waitFor({ state: "detached" });
  expect(await title("Homepage").isVisible()).toBe(true);
  await button(page, "Expand task list").click();
  // Choosing a card has to close the list as well, because both don't fit next to each other at
  // this width.
  await other.click();
  await title("Write the manual").waitFor();
  await other.waitFor({ state: "detached" });
  await button(page, "Show Changes").click();
  await button(page, "Last Turn").waitFor();
  // The click fails if the changes cover the card.
  await button(page, "Comments").click();
});

it("shows a question together with its choices in a window of 720 by 450 pixels", async () => {
  const session = { taskId: servedCard.id, state: "running", alive: true, needsInput: true };
  const { page } = await openServedCard(
    { "session.list": () => ({ [servedCard.id]: session }) },
    { viewport: { width: 720, height: 450 }, fields: { columnId: "in-progress" } },
  );
  await button(page, "Show Changes").click();
  await page.getByText("No working changes").waitFor();
  const terminal = page.getByRole("region", { name: "Terminal", exact: true });
  await terminal.locator("textarea").focus();
  // Measures two things: the whole terminal lies inside the window, and it is more than twelve
  // lines high. The height of the terminal's text field is taken as one line, so with 17 pixels a
  // line the terminal needs more than 204.
  const placeOf = () =>
    terminal.evaluate((element) => {
      const { top, bottom } = element.getBoundingClientRect();
      const line = Number.parseFloat(getComputedStyle(element.querySelector("textarea") ?? element).height);
      return { isInSight: top >= 0 && bottom <= innerHeight, hasLines: (bottom - top) / line > 12 };
    });
  // Polled as a whole, because the terminal gets its final size only some time after the changes
  // panel has opened.
  await expect.poll(placeOf).toEqual({ isInSight: true, hasLines: true });
});

it("shows everywhere that the card's agent needs input, and links to its branch", async () => {
  const now = new Date().toISOString();
  // Takes the id of the first served project. The defaults only satisfy the types if the list were
  // empty.
  const [{ id: projectSlug = "" } = {}] = frameProjects;
  const state = { state: "running", needsInput: true, startedAt: now, updatedAt: now };
  const branch = `plenara/${servedCard.id}`;
  // Three answers describe the same session. `session.list` and `project.activeSessions` say that
  // it needs input, but `project.globalInbox` says only "running". The row on the page of all
  // projects must follow the former, which the last two checks test.
  const { page } = await openServedCard({
    "session.list": () => ({
      [servedCard.id]: {
        ...state,
        taskId: servedCard.id,
        alive: true,
        workspacePath: `/trees/${servedCard.id}`,
      },
    }),
    "project.activeSessions": () => [
      {
        ...{ ...state, kind: "card", projectSlug, projectName: "Site", columnId: "backlog" },
        ...{ taskId: servedCard.id, taskTitle: servedCard.title },
      },
    ],
    "project.globalInbox": () => [
      {
        ...{ projectSlug: "site", projectName: "Site", cardId: servedCard.id, cardTitle: servedCard.title },
        ...{ cardPrompt: "", columnId: "backlog", updatedAt: now, sessionState: "running" },
      },
    ],
    "project.branches": () => ({
      current: "main",
      branches: ["main", branch].map((name) => ({ name, isRemote: false })),
    }),
    "project.gitLog": () => [],
    "project.gitOpenPRs": () => ({ kind: "no-remote" }),
  });
  const projects = page.getByRole("navigation", { name: "Projects" });
  await page.getByRole("navigation", { name: "Tasks" }).getByText("Needs input").waitFor();
  await projects.getByRole("button", { name: /^Site\s*Needs input/ }).waitFor();

  await button(page, "Show Changes").click();
  const changes = page.getByRole("complementary", { name: "Changes" });
  await changes.getByText(`Changes in the project's own folder. This card's work is on ${branch}.`).waitFor();
  // The link is followed with the keyboard. Afterwards the card's branch must be selected and its
  // field must have the focus, so that a keyboard user isn't left on an element that is gone.
  await changes.getByRole("button", { name: branch }).press("Enter");
  const select = page.getByRole("combobox", { name: "Branch" });
  await expect.poll(() => select.inputValue()).toBe(branch);
  expect(await select.evaluate((element) => element === document.activeElement)).toBe(true);

  await button(page, "Back to All Projects").click();
  await button(page, "Expand all").click();
  const row = page.getByRole("region", { name: "Site" }).getByRole("button", { name: /^Homepage/ });
  expect(await row.textContent()).toMatch(/Needs input/);
  expect(await row.textContent()).not.toMatch(/running/);
});

it("keeps the scroll position in a card's changes while the agent keeps working", async () => {
  // Builds the diff of one new file. The header counts the lines, and the empty last entry ends
  // the text with a line break, so that several such diffs can simply be joined.
  const added = (path: string, lines: readonly string[]) =>
    [
      ...[`diff --git a/${path} b/${path}`, "new file mode 100644", "--- /dev/null", `+++ b/${path}`],
      ...[`@@ -0,0 +1,${lines.length} @@`, ...lines.map((line) => `+${line}`), ""],
    ].join("\n");
  const linesOf = (name: string, count: number) => Array.from({ length: count }, (_, at) => `${name} ${at}`);
  const work = (first: readonly string[], second: readonly string[]) => {
    const diff = added("first.txt", first) + added("folded.txt", ["hidden"]) + added("second.txt", second);
    // The extra 1 is the single line of `folded.txt`. At first that makes 50 + 80 + 1 = 131, the
    // total that the panel must show.
    const counts = { changedFiles: 3, insertions: first.length + second.length + 1, deletions: 0 };
    const repository = { repo: null, newFiles: [], truncated: false, diff, ...counts };
    return { kind: "here", isProjectFolder: false, repositories: [repository] };
  };
  let answer = work(linesOf("first", 50), linesOf("second", 80));
  const { page } = await openServedCard({ "session.changes": () => answer });
  await page.clock.install();
  await button(page, "Show Changes").click();
  const panel = page.getByRole("region", { name: "This card" });
  await panel.getByText("+131").waitFor();
  await panel.getByText("+hidden", { exact: true }).waitFor();
  // Tab reaches the list of files, and the arrow keys move between them.
  await panel.focus();
  // Tab lands on the first file, the arrow moves to `folded.txt`, and Enter folds it.
  for (const key of ["Tab", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await panel.getByText("+hidden", { exact: true }).waitFor({ state: "detached" });
  const read = panel.getByText("+second 40", { exact: true });
  // The wheel acts on what lies under the pointer, so the pointer has to be over the panel first.
  await panel.getByText("+first 0", { exact: true }).hover();
  await page.mouse.wheel(0, 1_900);
  await read.waitFor();
  const topOf = () => read.evaluate((line) => Math.round(line.getBoundingClientRect().top));
  const top = await topOf();

  // Adds 20 lines to the first file and 15 at the start of the second, all above the line being
  // read. The total becomes 70 + 95 + 1 = 166.
  answer = work(linesOf("first", 70), [...linesOf("new", 15), ...linesOf("second", 80)]);
  await page.clock.fastForward(6_000);
  // The new total must be on screen before the position is compared. Otherwise the check could
  // pass on the old content, which hasn't moved.
  await panel.getByText("+166").first().waitFor();
  await expect.poll(topOf).toBe(top);
  // The refreshed answer contains the folded file again, and it has to stay folded.
  expect(await panel.getByText("hidden").count()).toBe(0);

  // Only the first file keeps growing, far above the visible part.
  for (const count of [75, 80, 85]) {
    answer = work(linesOf("first", count), [...linesOf("new", 15), ...linesOf("second", 80)]);
    await page.clock.fastForward(6_000);
    // The 96 covers what doesn't change: 15 + 80 lines in the second file and one in the folded
    // file. With 75 lines in the first file, the total is 171.
    await panel
      .getByText(`+${count + 96}`)
      .first()
      .waitFor();
    await expect.poll(topOf).toBe(top);
  }
});

it("doesn't mark a closing tag as wrong if the card's changes leave out its opening tag", async () => {
  const lines = [" </section>", "-<p>189 €</p>", "+<p>199 €</p>", ""];
  const diff = ["diff --git a/a.html b/a.html", "--- a/a.html", "+++ b/a.html", "@@ -9,2 +9,2 @@", ...lines];
  const counts = { changedFiles: 1, insertions: 1, deletions: 1 };
  const repository = { repo: null, newFiles: [], truncated: false, diff: diff.join("\n"), ...counts };
  const work = { kind: "here", isProjectFolder: false, repositories: [repository] };
  const { page } = await openServedCard({ "session.changes": () => work });
  await button(page, "Show Changes").click();
  const tag = page.getByText("section", { exact: true });
  await tag.waitFor();
  // A fully transparent background means that the tag carries no error mark.
  expect(await tag.evaluate((one) => getComputedStyle(one).backgroundColor)).toBe("rgba(0, 0, 0, 0)");
});

it("explains why no commits can be shown", async () => {
  const refuse = () => {
    throw new Error("The folder is away");
  };
  // Both calls fail at first. Only the branches are repaired below, so the commits must load again
  // although the pull requests still can't be read.
  const { site, page } = await openServedCard({ "project.branches": refuse, "project.gitOpenPRs": refuse });
  await button(page, "← Back to board").click();
  await button(page, "Git").click();
  const commits = page.getByRole("region", { name: "Commits" });
  await commits.getByText("The folder is away").waitFor();
  // Now the answer is empty instead of an error, and the page has to word the two cases
  // differently.
  site.procedures.set("project.branches", () => ({ current: "main", branches: [] }));
  site.procedures.set("project.gitLog", () => []);
  await commits.getByRole("button", { name: "Try again" }).click();
  await commits.getByText("No commits found").waitFor();
});

it("links the comments of all projects to their cards", async () => {
  const comment = (id: number, part = {}) => ({
    ...{ id, body: `Words ${id}`, created_at: new Date().toISOString(), author_name: "Cleo" },
    ...{ project_slug: "site", project_name: "Site", card_id: "c1", card_title: "Homepage", ...part },
  });
  // The second comment's card belongs to a project that this machine doesn't know, so
  // `board.getCard` fails for it.
  const site = await serveFrame({
    ...cardAnswers,
    "board.allComments": () => [
      comment(1),
      comment(2, { project_slug: "shop-2", project_name: "Shop", card_id: "c9", card_title: "Cart" }),
    ],
    "board.getCard": () => {
      throw new Error('Project "shop-2" not found');
    },
  });
  const page = await openPage(site.url);
  await button(page, "Comments").click();
  await page.getByText("Showing 2 of 2 · 2 projects with discussion · refreshes every 15s").waitFor();
  expect(await page.getByRole("button", { name: "From Me" }).isDisabled()).toBe(true);
  // The word "cart" occurs only in the second comment's card title, not in its text, so the search
  // has to cover titles and ignore case.
  await page.getByRole("searchbox", { name: "Search comments" }).fill("cart");
  await page.getByText("Showing 1 of 2").waitFor();
  await page.getByRole("button", { name: /^Cart/ }).click();
  // `findLast` picks the request that the click caused, even if the page asked for a card earlier.
  await expect
    .poll(() => site.calls.findLast(({ procedure }) => procedure === "board.getCard")?.input)
    .toMatchObject({ cardId: "c9" });
  // Colleagues may have projects that don't exist on this machine.
  await page
    .getByRole("region", { name: "Card", exact: true })
    .getByText(/not found/)
    .waitFor();
});

it("shows a card's files, dependencies and changes, and the repository's commits", async () => {
  const site = await openSite();
  const id = await site.addCard();
  await site.addCard({ title: "Write the manual" });
  // The folder is named after the card's id. The file's extension is in capitals, and the picture
  // must still be shown as an image.
  const assets = join(site.sandbox.dataDir, "projects/site/card-assets", id);
  mkdirSync(assets, { recursive: true });
  const picture =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  writeFileSync(join(assets, "Shot 1.PNG"), Buffer.from(picture, "base64"));
  // Each line has 24 bytes with its line break, so 60,000 of them make 1,440,000 bytes. That is
  // enough to pass the limit of 1 MB that the panel reports below.
  writeFileSync(join(site.repo, "long.txt"), "A line of the catalogue\n".repeat(60_000));
  await git(site.repo, "add", ".");
  await git(site.repo, "commit", "--quiet", "--message=Add the catalogue");
  const server = await startServer(site.sandbox);
  const api = apiOf(server);
  const page = await openBoard(server.url, { viewport: { width: 1300, height: 900 } });
  await page.getByText("Fix the login").first().click();

  const tile = page.getByRole("link", { name: "Shot 1.PNG" }).locator("img");
  await tile.scrollIntoViewIfNeeded();
  // `naturalWidth` is 0 until the image has loaded, so 1 proves that the server delivered a
  // readable picture and not just a link.
  await expect.poll(() => tile.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1);

  await button(page, "+ Add downstream").focus();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").getByText("Write the manual").waitFor();
  // Filters the list to one card, which the arrow key then selects and Enter adds. The whole step
  // has to work without the mouse.
  await page.keyboard.type("manual");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  const blocks = page.getByRole("region", { name: "Blocks" });
  await blocks.getByText("Write the manual").waitFor();
  // Checks the direction as stored: `from` is the card that blocks, and the card added downstream
  // waits for it.
  expect(await api.board.getDependencies.query({ slug: "site" })).toMatchObject([{ from: id }]);
  await blocks.getByRole("button", { name: "Remove dependency" }).click();
  await blocks.getByText("No cards are waiting on this one.").waitFor();

  await button(page, "Show Changes").click();
  const changes = page.getByRole("complementary", { name: "Changes" });
  await changes.getByText("Changes in the project's own folder.", { exact: true }).waitFor();
  await changes.getByText("No working changes").waitFor();
  // The folder is clean after the commit, so the large diff can only come from this view.
  await button(page, "Last Turn").click();
  await changes.getByText("This diff is larger than 1 MB. Only the first 1 MB is shown.").waitFor();
  await page.keyboard.press("Escape");

  await page.keyboard.press("Control+g");
  await page.getByRole("button", { name: /^Add the catalogue/ }).click();
  await page.getByText("1 file changed").waitFor();
  const patch = page.getByRole("region", { name: "Patch" });
  await patch.getByText("+A line of the catalogue").first().waitFor();
  await button(page, "Back to Board").click();
  await page.getByText("Write the manual").first().waitFor();
});

it("adds or removes one assignee for each key press, even if the key is held", async () => {
  // The same object is passed as `fields` and changed by `board.updateCard`. When the page reads
  // the card again, it therefore gets the assignees that were saved, as from a real server.
  const stored = { assignee: "" };
  const names = ["Ann", "Ben", "Cleo"];
  const { page } = await openServedCard(
    {
      "project.get": () => ({
        ...{ ...frameProjects[0], teamworkProjectId: 7 },
        teamworkFlags: { assignees: true, timeLogging: false },
      }),
      "teamwork.listProjectUsers": () => names.map((name, id) => ({ id, name })),
      "board.updateCard": (input) => {
        Object.assign(stored, Object(input).updates);
        return { ...servedCard, ...stored };
      },
    },
    { fields: stored },
  );
  const field = page.getByRole("combobox", { name: "Assignee" });
  const hold = async (key: string) => {
    // Playwright reports a repeated `down` without an `up` as a held key, so four beats are one
    // press and three repeats.
    for (let beat = 0; beat < 4; beat += 1) await page.keyboard.down(key);
    await page.keyboard.up(key);
  };
  await field.focus();
  await page.getByRole("option", { name: "Ann" }).waitFor();
  // One press adds the highlighted name. If the repeats counted too, they would go on to change
  // the list, and the result would not be "Ann" alone.
  await hold("Enter");
  await expect.poll(() => stored.assignee).toBe("Ann");
  await field.pressSequentially("Be");
  await page.keyboard.press("Enter");
  await expect.poll(() => stored.assignee).toBe("Ann, Ben");
  await page.keyboard.type("Cl");
  // The first two beats delete "Cl", and the other two reach an empty field. There Backspace would
  // remove the last assignee, but only a new press may do that, so Ben must still be listed.
  await hold("Backspace");
  expect(await button(page, "Remove Ben").isVisible()).toBe(true);
  await page.keyboard.press("Backspace");
  await expect.poll(() => stored.assignee).toBe("Ann");
});

it("warns the user, before a card starts, that changes in a folder without git can't be undone", async () => {
  // The folder has no repository, so a worktree is impossible and the card works directly in the
  // folder. The warning has to appear from these two facts, without starting the card.
  const shape = { kind: "none", withoutWorktrees: "This folder isn't kept with git" };
  const answers = { "project.repoShape": () => ({ ...shape, repos: [], branches: {}, defaults: {} }) };
  const { page } = await openServedCard(answers, { fields: { isolation: "direct" } });
  await page.getByText("Plenara can't undo what a task does there. In Focus it can.").waitFor();
});
