/*
 * Tests the dialogs of the board's Task menu that turn something from elsewhere into cards: a
 * transcript, unread mails, GitHub issues and a Teamwork ticket. `openSource` serves an empty
 * board with the common `projectAnswers`, lets the test's answers override them and opens one
 * dialog. The test then uses the dialog and compares what the page sent, which `inputsOf` reads
 * from the recorded calls. Failures are produced with `refuse`, often behind a flag that the test
 * flips before it tries again.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { TRPCError } from "@trpc/server";
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import type { ProcedureAnswer, ServedPage } from "../bench/index.js";
import { openBoard, serveBoard } from "./board-page.js";

/**
 * The name is the part after the last colon, so "superpowers:git" is called "git".
 */
const skill = (id: string) => ({ id, name: id.split(":").at(-1), source: "plugin", plugin: "superpowers" });

const projectAnswers: Record<string, ProcedureAnswer> = {
  "board.listAvailableSkills": () => [skill("superpowers:brainstorming"), skill("superpowers:git")],
  "board.listAvailableCommands": () => [{ name: "prime", source: "project" }],
  "board.listAvailableMcps": () => [{ name: "docs", source: "user-settings" }],
  "project.repoShape": () => ({ kind: "single", repos: [], branches: {}, defaults: {} }),
  "agents.list": () => [{ id: "claude", label: "Claude Code", status: "ready", install: "" }],
  "config.getTemplates": () => [],
  "config.getBuiltinTemplates": () => [],
};

/** Opens a dialog of the board's Task menu. */
async function openSource(item: string, answers: Record<string, ProcedureAnswer> = {}) {
  const site = await serveBoard({ cards: [], dependencies: [] }, { ...projectAnswers, ...answers });
  const page = await openBoard(site.url);
  await choose(page, item);
  // A locator searches again at each use, so `dialog` still works after the dialog has been closed
  // and opened anew.
  return { site, page, dialog: page.getByRole("dialog") };
}

async function choose(page: Page, item: string): Promise<void> {
  await page.getByRole("button", { name: "Task ▾" }).click();
  await page.getByRole("menuitem", { name: item, exact: true }).click();
  await page.getByRole("dialog").waitFor();
}

/**
 * Returns the inputs in the order of the calls, which lets a test compare a first try with the
 * second.
 */
const inputsOf = ({ calls }: ServedPage, name: string) =>
  calls.filter(({ procedure }) => procedure === name).map(({ input }) => input);
/**
 * `Object` turns a missing input into an empty object, so the result is `undefined` and not an
 * exception.
 */
const fieldOf = (input: unknown, name: string): unknown => Reflect.get(Object(input), name);

/**
 * The return type `never` lets a call of this stand in one branch of a conditional expression
 * without changing the type of the answer.
 */
function refuse(code: TRPCError["code"], message: string): never {
  throw new TRPCError({ code, message });
}

describe("Build Tasks", () => {
  it("reads a Word file, and still has its text after a failed run", async () => {
    let isBroken = true;
    const { site, page, dialog } = await openSource("Build Tasks", {
      "board.buildTasks": () =>
        isBroken ? refuse("INTERNAL_SERVER_ERROR", "The answer was cut short.") : { createdCount: 1 },
    });
    const chooser = dialog.locator('input[type="file"]');
    const submit = dialog.getByRole("button", { name: "Analyze & Create Tasks" });
    const transcript = dialog.getByLabel("Transcript");
    // The three bad files fail at different points: the first has the wrong type, the second has
    // the right ending but isn't a Word archive, and the third can be read but holds nothing
    // except white space.
    await chooser.setInputFiles({ name: "plan.pdf", mimeType: "application/pdf", buffer: Buffer.from("%") });
    await dialog.getByText('Unsupported file type. Use .docx or .txt/.md (got "plan.pdf")').waitFor();
    await chooser.setInputFiles({ name: "notes.docx", mimeType: "", buffer: Buffer.from("no archive") });
    await dialog.getByText("Failed to read file — is it a valid .docx or text file?").waitFor();
    await chooser.setInputFiles({ name: "blank.md", mimeType: "", buffer: Buffer.from(" \n\n") });
    await dialog.getByText("File is empty or contains no readable text").waitFor();
    expect(await submit.isDisabled()).toBe(true);

    const buffer = await readFile(join(import.meta.dirname, "../bench/fixtures/notes.docx"));
    // The upper-case ending and the empty MIME type show that a file is recognized by its name,
    // whatever the case.
    await chooser.setInputFiles({ name: "NOTES.DOCX", mimeType: "", buffer });
    await dialog.getByText("NOTES.DOCX").waitFor();
    expect(await transcript.inputValue()).toBe("Fix the footer\nÜbersetzen");
    // Once the text has been edited, it is no longer the text of the file, so the file's name has
    // to disappear.
    await transcript.press("End");
    await page.keyboard.type("!");
    expect(await dialog.getByText("NOTES.DOCX").count()).toBe(0);

    await dialog.getByLabel("Description").fill(" Standup ");
    // The button sums up the defaults before any change: "YOLO" for skipped permissions and one
    // skill. The next two clicks turn the first off and add the command "prime", and `sent` below
    // must contain both changes.
    await dialog
      .getByRole("button", { name: "Defaults for all tasks high · main · YOLO · 1 skills" })
      .click();
    await dialog.getByRole("switch", { name: "Skip permissions (YOLO)" }).click();
    await dialog.getByRole("checkbox", { name: "/prime" }).click();
    await submit.click();
    // The dialog closes when the run starts, not when it ends. The error therefore has to appear
    // on the page outside it.
    await dialog.waitFor({ state: "detached" });
    await page.getByText("The answer was cut short.").waitFor();
    const sent = {
      transcript: "Fix the footer\nÜbersetzen!",
      context: "Standup",
      defaults: {
        isolation: "worktree",
        baseRef: "main",
        effort: "high",
        autoReview: true,
        autoCommit: true,
        dangerouslySkipPermissions: false,
        skills: ["superpowers:brainstorming"],
        preCommands: ["prime"],
        numberPrefix: true,
        timestampSuffix: true,
      },
    };
    // `toEqual` compares the whole input, so a new or missing default fails here. The description
    // has lost the spaces around it.
    expect(inputsOf(site, "board.buildTasks")).toEqual([
      { slug: "a000000000000001", run: expect.any(String), ...sent },
    ]);

    isBroken = false;
    await choose(page, "Build Tasks");
    await submit.click();
    await page.getByText("Build Tasks finished — 1 card added to Backlog.").waitFor();
    const [first, second] = inputsOf(site, "board.buildTasks");
    // The second try must send the same text and defaults without any new typing. Just `run` is
    // left open.
    expect(second).toEqual({ ...Object(first), run: expect.any(String) });
    await choose(page, "Build Tasks");
    // After a successful run the kept text is dropped, so the next dialog starts empty.
    expect(await transcript.inputValue()).toBe("");
  });

  it("reports a failed or interrupted run after a reload, and restores the text", async () => {
    // The first question about the run's state gets the failure. The next one gets `null`, meaning
    // that the server knows nothing of the run, and so does any question after the list is used
    // up.
    const ends = [{ status: "failed", error: "The answer was cut short." }, null];
    const { page, dialog } = await openSource("Build Tasks", {
      "board.buildTasks": () => new Promise(() => {}),
      "board.buildTasksState": () => ends.shift() ?? null,
    });
    const transcript = dialog.getByLabel("Transcript");
    await transcript.fill("We talked.");
    // The text is typed once, before the loop. The second round submits what the dialog restored
    // after the first.
    for (const notice of ["The answer was cut short.", "Build Tasks was cut off."]) {
      await dialog.getByRole("button", { name: "Analyze & Create Tasks" }).click();
      await dialog.waitFor({ state: "detached" });
      await page.reload();
      await page.getByText(notice).waitFor();
      await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
      await choose(page, "Build Tasks");
      expect(await transcript.inputValue()).toBe("We talked.");
    }
    await dialog.getByText("The result is unknown.").waitFor();
  });
});

/** An unread mail as the server offers it. */
function mail(id: string, attachments?: { filename: string; mimeType: string }[]) {
  const ids = {
    messageId: id,
    threadId: `thread-${id}`,
    from: `Ann <${id}@example.com>`,
    subject: `Mail ${id}`,
  };
  const sourceEmail = { ...ids, gmailUrl: `https://mail.test/${id}` };
  const draft = { title: `[2026-01-02] Mail ${id}`, prompt: `Prompt ${id}`, actionType: "task" };
  return {
    email: { ...ids, snippet: "", body: `Body ${id}`, ...(attachments && { attachments }) },
    draft: { ...draft, actionDescription: `Do ${id}`, sourceEmail },
  };
}

const unread = (...drafts: ReturnType<typeof mail>[]) => ({ count: drafts.length, drafts, importedAt: "" });

describe("From Email", () => {
  it("says where to connect Gmail, and reuses the card if its agent couldn't start", async () => {
    let starts = 0;
    const { site, page, dialog } = await openSource("From Email", {
      "gmail.fetchUnread": () => refuse("UNAUTHORIZED", "Gmail is not connected."),
      "project.repoShape": () => ({ kind: "multi", repos: ["api"], branches: {}, defaults: {} }),
      "gmail.labelImported": () => ({ labelId: "l", labeled: 1, errors: [] }),
      "board.createCard": () => ({ id: "c1" }),
      "board.updateCard": () => ({ id: "c1" }),
      "session.start": () => (starts++ === 0 ? refuse("PRECONDITION_FAILED", "No agent here.") : {}),
    });
    await dialog.getByRole("button", { name: "Settings → Connections → Integrations" }).waitFor();
    // The dialog still shows the old refusal until Refresh asks for the mails again.
    site.procedures.set("gmail.fetchUnread", () => unread(mail("a"), mail("b")));
    await dialog.getByRole("button", { name: "Refresh" }).click();
    const row = dialog.getByRole("listitem", { name: "[2026-01-02] Mail a" });
    const respond = row.getByRole("button", { name: "Respond to Email" });
    await respond.click();
    await dialog.getByText("No agent here.", { exact: true }).waitFor();
    // After a refresh, the mail still belongs to the same card.
    await dialog.getByRole("button", { name: "Refresh" }).click();
    // The repository is chosen after the card was created. The second try therefore has to update
    // the card, not just start its agent.
    await dialog.getByRole("button", { name: "api", exact: true }).click();
    await respond.click();
    await row.waitFor({ state: "detached" });
    expect(inputsOf(site, "board.updateCard")).toMatchObject([{ cardId: "c1", updates: { repos: ["api"] } }]);
    expect(await dialog.getByRole("listitem").count()).toBe(1);
    expect(inputsOf(site, "session.start")).toMatchObject([{ cardId: "c1" }, { cardId: "c1" }]);
    // The mail is labelled once, after the agent has started. The failed first try must not mark
    // it as imported.
    expect(inputsOf(site, "gmail.labelImported")).toEqual([{ threadIds: ["thread-a"] }]);
    // Both clicks send the same key, so the server creates only one card.
    const reply = {
      title: "Mail a",
      columnId: "backlog",
      startingNow: true,
      dangerouslySkipPermissions: false,
      prompt: expect.stringContaining("threadId thread-a and messageFormat=FULL_CONTENT"),
      wish: "reply a",
    };
    expect(inputsOf(site, "board.createCard")).toMatchObject([reply, reply]);
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
  });

  it("creates cards for the chosen mails, and keeps those that failed for another try", async () => {
    // Two obstacles are removed one after the other: first the missing Gmail login, then the
    // refusal of mail b.
    let isSignedIn = false;
    let refusesB = true;
    const { site, page, dialog } = await openSource("From Email", {
      "gmail.fetchUnread": () => unread(),
      "gmail.downloadAttachments": () =>
        isSignedIn
          ? { loginRequired: false, profileDir: "", downloadedPaths: ["x"], targetDir: "/data/a", errors: [] }
          : { loginRequired: true, profileDir: "/data/profile", downloadedPaths: [], errors: [] },
      "gmail.labelImported": (input) => ({
        labelId: "l",
        labeled: Array.from(Object(fieldOf(input, "threadIds"))).length,
        errors: [],
      }),
      "board.createCard": (input) =>
        refusesB && fieldOf(input, "title") === "[2026-01-02] Mail b"
          ? refuse("INTERNAL_SERVER_ERROR", "The disk is full.")
          : { id: "c" },
    });
    await dialog.getByRole("button", { name: "By sender" }).click();
    await dialog.getByRole("button", { name: "Fetch" }).click();
    // With an empty sender field the dialog asks for a sender.
    await dialog.getByText("Enter a sender first").waitFor();
    const files = [{ filename: "logo.png", mimeType: "image/png" }];
    // Only mail a has a file, so it alone makes the import need the download and thus the login.
    site.procedures.set("gmail.fetchUnread", () => unread(mail("a", files), mail("b"), mail("c")));
    await dialog.getByLabel("Sender").fill(" @example.com ");
    await page.keyboard.press("Enter");
    const row = (id: string) => dialog.getByRole("listitem", { name: `[2026-01-02] Mail ${id}` });
    await row("c").getByLabel("Include").uncheck();
    await dialog.getByRole("button", { name: "Create 2 + skip 1" }).click();
    await dialog.getByText("Gmail login needed.").waitFor();
    expect(await dialog.getByText("/data/profile").count()).toBe(1);
    // The login is checked before the first card is created. Otherwise mail b would already have a
    // card, and trying again would add another.
    expect(inputsOf(site, "board.createCard")).toEqual([]);

    isSignedIn = true;
    await dialog.getByRole("button", { name: "Create 2 + skip 1" }).click();
    await row("b").getByText("The disk is full.", { exact: true }).waitFor();
    await page.getByText("1 card added to Backlog.").waitFor();
    // Mail a has its card and mail c was skipped, so just the failed mail b stays in the list.
    expect(await dialog.getByRole("listitem").count()).toBe(1);
    refusesB = false;
    await dialog.getByRole("button", { name: "Create 1 card" }).click();
    await dialog.waitFor({ state: "detached" });

    const cards = inputsOf(site, "board.createCard");
    // Mail a appears once, which shows that the second try doesn't create its card again. Mail b
    // appears twice, for the refused and the successful call.
    expect(cards.map((card) => fieldOf(card, "title"))).toEqual(
      ["a", "b", "b"].map((id) => `[2026-01-02] Mail ${id}`),
    );
    expect(cards[0]).toMatchObject({
      prompt: expect.stringContaining("ATTACHMENTS (downloaded to /data/a): logo.png"),
      dangerouslySkipPermissions: false,
    });
    // The skipped mail c is labelled along with mail a, so it counts as dealt with. Mail b follows
    // in a second call, after its card exists.
    expect(inputsOf(site, "gmail.labelImported")).toEqual([
      { threadIds: ["thread-a", "thread-c"] },
      { threadIds: ["thread-b"] },
    ]);
  });

  it("ignores a late result for another sender or mode", async () => {
    // Keeps the `resolve` of each request, so the test decides when and in which order the answers
    // arrive.
    const answers: ((mails: object) => void)[] = [];
    const { page, dialog } = await openSource("From Email", {
      "gmail.fetchUnread": () => new Promise((resolve) => answers.push(resolve)),
    });
    // The dialog asks for the latest mails when it opens. The two searches below make the second
    // and third request, and the count is awaited each time so that the order in `answers` is
    // certain.
    await expect.poll(() => answers.length).toBe(1);
    await dialog.getByRole("button", { name: "By sender" }).click();
    await dialog.getByLabel("Sender").fill("ann");
    await page.keyboard.press("Enter");
    await expect.poll(() => answers.length).toBe(2);
    await dialog.getByLabel("Sender").fill("bob");
    await page.keyboard.press("Enter");
    await expect.poll(() => answers.length).toBe(3);
    // The first answer belongs to the other mode and the second to the sender "ann". Both arrive
    // while "bob" is the current search, so only the third may fill the list.
    answers[0]?.(unread(mail("latest")));
    answers[1]?.(unread(mail("ann")));
    answers[2]?.(unread(mail("bob")));
    await dialog.getByRole("listitem").waitFor();
    expect(await dialog.getByLabel("Card title").inputValue()).toBe("[2026-01-02] Mail bob");
  });
});

/**
 * Both import tests begin with the GitHub integration switched on in the configuration.
 */
const withGithub = {
  "config.get": () => ({
    editor: { keymap: "default" },
    mintedTokens: { brain: true },
    integrations: { github: { enabled: true } },
  }),
};

describe("Import from GitHub", () => {
  it("asks for a repository, then imports the selected issues", async () => {
    // While this is `null`, the list answers that a repository is needed. Choosing one calls
    // `integrations.setTaskSources`, which stores it here, and the next list contains the issues.
    let source: unknown = null;
    const task = (id: string, title: string, state = "new") => ({ provider: "github", id, title, state });
    const { site, page, dialog } = await openSource("Import from GitHub", {
      ...withGithub,
      "integrations.listIssues": () =>
        source
          ? {
              available: true,
              source,
              hiddenCount: 2,
              tasks: [task("7", "Login fails"), task("8", "Blue logo", "updated"), task("17", "Slow page")],
            }
          : { available: false, needsSource: true, tasks: [], hint: "Pick one to browse its issues." },
      "integrations.listRepos": () => ({ available: true, repos: [{ fullName: "acme/shop" }] }),
      "integrations.detectRemote": () => null,
      "integrations.setTaskSources": (input) => {
        source = fieldOf(input, "githubRepo");
      },
      "integrations.importTasks": () => ({
        created: [{ cardId: "c", title: "" }],
        skipped: 1,
        refreshed: 0,
        failed: [{ id: "17", error: "" }],
        enhancing: true,
      }),
    });
    await dialog.getByText("Pick one to browse its issues.").waitFor();
    await dialog.getByLabel("Pull issues from").selectOption("acme/shop");
    await dialog.getByText("Pulling from acme/shop").waitFor();
    await dialog.getByText("2 already on the board are hidden.").waitFor();
    const search = dialog.getByPlaceholder("Search 3 tasks…");
    // The search also looks at the numbers: "7" finds issues 7 and 17 but not 8. "Select all" then
    // takes just these two.
    await search.fill("7");
    await dialog.getByRole("button", { name: "Select all" }).click();
    // A search without matches must not clear the selection that was made before it.
    await search.fill("nothing");
    await dialog.getByText('No tasks match "nothing".').waitFor();
    await search.fill("");
    // The checkbox's name holds the title and the note about the update, perhaps on separate
    // lines. The `s` flag lets the dot match a line break as well.
    await dialog.getByRole("checkbox", { name: /Blue logo.*Updated since import/s }).check();
    await dialog.getByRole("button", { name: "Import 3" }).click();
    // The three selected issues end in three ways, one each: created, already imported and failed.
    // The summary has to count them separately.
    const summary = "Imported 1 task · 1 already imported · 1 failed. Enhancing prompts in the background…";
    await page.getByText(summary, { exact: true }).waitFor();
    await dialog.waitFor({ state: "detached" });
    expect(inputsOf(site, "integrations.importTasks")).toEqual([
      {
        slug: "a000000000000001",
        provider: "github",
        ids: ["7", "17", "8"],
        enhance: true,
        defaults: { skills: ["superpowers:brainstorming"] },
      },
    ]);
  });

  it("keeps the selection if the import is refused", async () => {
    const { page, dialog } = await openSource("Import from GitHub", {
      ...withGithub,
      "integrations.listIssues": () => ({
        available: true,
        source: "acme/shop",
        tasks: [{ id: "7", title: "Login fails", state: "new" }],
      }),
      "integrations.importTasks": () => refuse("PRECONDITION_FAILED", "This board has no columns."),
    });
    await dialog.getByRole("checkbox", { name: /Login fails/ }).check();
    await dialog.getByRole("button", { name: "Import 1" }).click();
    await page.getByText("This board has no columns.").waitFor();
    // The label still counts one issue and the button works, so the user can try again without
    // choosing anew.
    expect(await dialog.getByRole("button", { name: "Import 1" }).isEnabled()).toBe(true);
  });
});

it("turns a Teamwork ticket into a new task whose agent asks for permission", async () => {
  // Holds the functions that release a ticket's details, so the dialog can be examined while it
  // loads.
  const details: (() => void)[] = [];
  const { page, dialog } = await openSource("From Teamwork Ticket", {
    "teamwork.isConfigured": () => ({ configured: true, siteUrl: "" }),
    "teamwork.searchTickets": () => [{ id: 17, title: "Login fails", project: "Shop" }],
    "teamwork.listProjects": () => [{ id: 1, name: "Shop", company: "Acme" }],
    "teamwork.listTasklists": () => [{ id: 2, name: "Bugs" }],
    "teamwork.listTasksInTasklist": () => [
      { id: 17, title: "Login fails" },
      { id: 18, title: "" },
    ],
    "teamwork.getTicketDetail": (input) =>
      fieldOf(input, "ticketId") === 18
        ? refuse("INTERNAL_SERVER_ERROR", "Teamwork API error: 500")
        : new Promise((resolve) =>
            details.push(() => resolve({ id: 17, title: "Login fails", description: "Since Monday." })),
          ),
  });
  // Two spaces count as no keyword, so the hint stays. The typing goes on without a click, which
  // needs the search field to have the focus from the start and to keep it.
  await page.keyboard.type("  ");
  await page.keyboard.press("Enter");
  await dialog.getByText("Type a keyword and hit Search").waitFor();
  await page.keyboard.type("login");
  await page.keyboard.press("Enter");
  await dialog.getByRole("button", { name: "Login fails · Shop" }).waitFor();

  await dialog.getByRole("button", { name: "Browse" }).click();
  await dialog.getByLabel("Project").click();
  await page.getByRole("option", { name: "Shop" }).click();
  await dialog.getByLabel("Tasklist").click();
  await page.getByRole("option", { name: "Bugs" }).click();
  await dialog.getByRole("button", { name: "(untitled)" }).click();
  // The failed ticket leaves the dialog open with its list, so another ticket can be chosen.
  await dialog.getByText("Teamwork API error: 500").waitFor();
  await dialog.getByRole("button", { name: "Login fails" }).click();
  // While one ticket loads, the others are disabled, so a second click can't start a competing
  // request.
  await expect.poll(() => dialog.getByRole("button", { name: "(untitled)" }).isDisabled()).toBe(true);
  // The details can be released only after the request has arrived and stored its function.
  await expect.poll(() => details.length).toBe(1);
  details[0]?.();
  const form = page.getByRole("dialog", { name: "New Task" });
  expect(await form.getByLabel("Title").inputValue()).toBe("Login fails");
  // The ticket's text is marked as a quote, because it comes from outside the team.
  expect(await form.getByLabel("Prompt", { exact: true }).inputValue()).toMatch(/\n> Since Monday\.$/);
  const skips = form.getByRole("switch", { name: /Skip permission prompts/ });
  // The switch for skipping permission prompts has to start off here, so the agent asks before it
  // acts on text from a ticket.
  expect(await skips.getAttribute("aria-checked")).toBe("false");
});
