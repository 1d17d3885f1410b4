/*
 * Exercises the New Task form in a browser page, by keyboard and by mouse. Some tests start the
 * server on a sandbox and read the outcome from the board and from the prompts and starts the
 * agent recorded. The others use serveFrame with a table of canned answers and check which
 * procedures the page called, and with what input. In both cases the project's board has to be on
 * screen before the shortcut opens the form, so the helpers build on each other in that order.
 * Tests that press keys without clicking a field first also check where the focus is.
 */
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { planModePrefix } from "../../common/card-defaults.js";
import {
  expectPageError,
  openPage,
  openShownBrowser,
  type ProcedureAnswer,
  type RunningServer,
  releaseAgent,
  type Screen,
  startServer,
} from "../bench/index.js";
import { frameProjects, serveFrame } from "./frame-page.js";
import { openSite, promptsOf, type Site, startsOf } from "./session-server.js";

/**
 * A locator looks the dialog up again at each use, so the same expression serves to wait for the
 * form to open and to wait until it is gone.
 */
const form = (page: Page) => page.getByRole("dialog", { name: "New Task" });

/** Starts the server, and opens the form on the project's board with its shortcut. */
async function openForm(site: Site): Promise<{ page: Page; server: RunningServer }> {
  const server = await startServer(site.sandbox);
  const page = await openPage(server.url);
  await showForm(page);
  return { page, server };
}

/**
 * Needed again after each reload, since the tests then have to pick the project anew. Waiting for
 * the board region matters because callers press the shortcut right afterwards.
 */
async function showBoard(page: Page): Promise<void> {
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  await page.getByRole("region", { name: "Board" }).waitFor();
}

/**
 * Waits until the browser asks about notifications. That takes the keyboard until the next click, so the page gets no
 * more keys.
 */
async function waitForQuestion(page: Page, screen: Screen): Promise<void> {
  // The handle keeps the counter object alive in the page, so later evaluations read its current
  // count instead of a copy. Listening on the window in the capture phase counts a key before a
  // handler further down can stop it.
  const keys = await page.evaluateHandle(() => {
    const seen = { count: 0 };
    window.addEventListener("keydown", () => seen.count++, { capture: true });
    return seen;
  });
  // Gives the number of these three presses that reached the page. Subtracting the earlier count
  // makes each round independent: if the counter goes from 3 to 6, the result is 3 and the page
  // still has the keyboard. Shift is used because it types nothing by itself. The half second
  // gives the keys time to arrive, as they are sent to the screen and not to the page.
  const countAfterThree = async () => {
    const before = await keys.evaluate(({ count }) => count);
    await screen.press("Shift_L", "Shift_L", "Shift_L");
    await page.waitForTimeout(500);
    return (await keys.evaluate(({ count }) => count)) - before;
  };
  // Only a round in which none of the three keys arrives ends the wait. A result of 1 or 2 means
  // that the keyboard was taken in the middle of a round, and leads to one more.
  await expect.poll(countAfterThree, { timeout: 30_000 }).toBe(0);
}

/**
 * Returns only once the dialog is visible, so that what a test types next goes into the form and
 * not to the board's shortcuts.
 */
async function showForm(page: Page): Promise<void> {
  await showBoard(page);
  await page.keyboard.press("c");
  await form(page).waitFor();
}

/**
 * The least the page needs to show a board with one unlocked column and an agent that is ready.
 * Creating a card returns an id but stores nothing, so tests with these answers look at the
 * recorded calls, not at the board.
 */
const boardAnswers: Record<string, ProcedureAnswer> = {
  "board.getColumns": () => [{ id: "backlog", title: "Backlog", locked: false, gateType: null, position: 0 }],
  "board.getDependencies": () => [],
  "board.createCard": () => ({ id: "c1" }),
  "board.listAvailableCommands": () => [],
  "board.listAvailableMcps": () => [],
  "board.listAvailableSkills": () => [],
  "project.repoShape": () => ({ kind: "single", repos: [], branches: {}, defaults: {} }),
  "agents.list": () => [{ id: "claude", label: "Claude Code", status: "ready", install: "" }],
  "config.getTemplates": () => [],
  "config.getBuiltinTemplates": () => [],
  "teamwork.isConfigured": () => ({ configured: true, siteUrl: "" }),
  "marrowby.projectLink": () => ({ connected: false, enabled: false }),
};

/**
 * Has to be spread after boardAnswers, because its project link replaces the unconnected one
 * there. The ids 5, 17 and SHOP-7 come back in the input that the ticket test expects.
 */
const ticketAnswers: Record<string, ProcedureAnswer> = {
  "project.get": () => ({ ...frameProjects[0], teamworkFlags: { enabled: true, assignees: true } }),
  "teamwork.getMe": () => ({ id: 5, name: "Ann" }),
  "teamwork.searchTickets": () => [{ id: 17, title: "Login", project: "Shop" }],
  "marrowby.projectLink": () => ({ connected: true, enabled: true, projectKey: "SHOP", projectName: "Shop" }),
  "marrowby.searchProjects": () => [{ key: "WEB", name: "Web" }],
  "marrowby.issues": () => [{ key: "SHOP-7", summary: "Login fails", status: "Open" }],
};

describe("a new task", () => {
  it("is created and started only once by keyboard alone, with exactly the typed text", async () => {
    const site = await openSite();
    const { page } = await openForm(site);
    // Nothing is clicked first, so this works only if the title has the focus when the form opens,
    // and if Tab leads from there to the prompt.
    await page.keyboard.type("Fix the login");
    await page.keyboard.press("Tab");
    // The empty line, the indentation and the double space would each reveal a form that trims or
    // reformats the text. The last line holds the word that releaseAgent passes at the end of the
    // test.
    const prompt = "Look at this:\n\n    if (a)  {\nuntil: go";
    await page.keyboard.type(prompt);
    // The second press is sent without waiting for the first to take effect, so it can arrive
    // while the card is still being created. The checks for one start and one card below depend on
    // this overlap.
    await Promise.all([page.keyboard.press("Control+Enter"), page.keyboard.press("Control+Enter")]);
    await form(page).waitFor({ state: "hidden" });

    await page.getByRole("group", { name: "Fix the login, Running" }).waitFor();
    // The switch for plan mode was not touched, so its prefix has to stand directly before the
    // typed text. This is polled because the agent may record its prompt later than the card says
    // Running.
    await expect.poll(() => promptsOf(site.sandbox).at(-1)).toContain(planModePrefix + prompt);
    expect(startsOf(site.sandbox)).toHaveLength(1);
    // Matching against an array also compares its length, so a second card would fail here even if
    // its title were right.
    expect(await site.board.getCards()).toMatchObject([{ title: "Fix the login", columnId: "in-progress" }]);
    releaseAgent(site.sandbox.agentDir, "go");
  });

  it("gets every typed letter, even if the browser asks about notifications", async () => {
    const site = await openSite();
    const { url } = await startServer(site.sandbox);
    const { page, screen } = await openShownBrowser(url);
    await waitForQuestion(page, screen);
    // This must follow the wait above: its click gives the keyboard back to the page after the
    // question has taken it.
    await showBoard(page);
    await page.waitForTimeout(1_000);
    // Unlike in showForm, nothing waits for the dialog between the shortcut and the text. Even
    // letters sent while the form is still opening have to end up in the title.
    await screen.press("c");
    await screen.type("My first task");
    await expect.poll(() => page.getByLabel("Title").inputValue()).toBe("My first task");
  });

  it("keeps its text if it can't be created", async () => {
    const site = await openSite();
    const { page, server } = await openForm(site);
    const title = page.getByLabel("Title");
    const prompt = page.getByLabel("Prompt", { exact: true });
    const create = page.getByRole("button", { name: "Create", exact: true });
    await title.fill("Fix the login");
    await prompt.fill("Look\n  around");
    await page.getByRole("switch", { name: "Start in plan mode" }).click();
    // With this switch on, a successful creation empties the form instead of closing it, which is
    // what the second half of the test observes.
    await page.getByRole("switch", { name: "Keep open after create" }).click();
    // Stands before the stop, because the lost connection can cause such errors in the page at
    // once.
    expectPageError(page, /ERR_|WebSocket/);
    await server.stop();
    await create.click();
    await page.getByText("Plenara's server does not answer.", { exact: true }).waitFor();
    expect([await title.inputValue(), await prompt.inputValue()]).toEqual([
      "Fix the login",
      "Look\n  around",
    ]);

    // The open page still talks to the old address, so the new server has to take the same port.
    // It also gets the same sandbox, and with it the same board.
    await startServer(site.sandbox, { port: server.port });
    await create.click();
    await expect.poll(() => title.inputValue()).toBe("");
    expect(await prompt.inputValue()).toBe("");
    // Typed without a click, to show that the focus has gone back to the title for the next task.
    await page.keyboard.type("Next");
    expect(await title.inputValue()).toBe("Next");
    // One card in the list also shows that the attempt without a server left nothing behind that
    // was created later.
    expect(await site.board.getCards()).toMatchObject([
      { title: "Fix the login", prompt: "Look\n  around", baseRef: "main", columnId: "backlog" },
    ]);
  });

  it("inserts files at the caret, and closes one thing for each Escape", async () => {
    const site = await openSite();
    const { page } = await openForm(site);
    const prompt = page.getByLabel("Prompt", { exact: true });
    await prompt.fill("See  for the colours");
    // "See " has four characters, so position 4 lies between the two spaces.
    await prompt.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(4, 4));
    const picture = { name: "shot.png", mimeType: "image/png", buffer: Buffer.from("picture") };
    const program = { name: "setup.exe", mimeType: "", buffer: Buffer.from("program") };
    const plan = { ...picture, name: "plan.png" };
    // The wait has to begin before the click, or the event could pass before anyone listens. It is
    // awaited only after the click for the same reason.
    const chooser = page.waitForEvent("filechooser");
    await page.getByRole("button", { name: "browse" }).click();
    await (await chooser).setFiles([program, picture, plan]);
    await page.getByRole("button", { name: "Remove plan.png" }).waitFor();
    await page.getByText("Blocked file type: setup.exe. Executable files cannot be uploaded.").waitFor();
    // Typed without a click, so the focus must have returned to the prompt, with the caret behind
    // the last path.
    await page.keyboard.type("(new)");
    // Five spaces stand outside the paths before "(new)": two before the first path, two before
    // the second and one after it. The blocked program leaves no path. Removing both pictures
    // leaves three spaces, so each path takes one space with it.
    const written = /^See {2}\/\S+shot\.png {2}\/\S+plan\.png \(new\) for the colours$/;
    expect(await prompt.inputValue()).toMatch(written);
    await page.getByRole("button", { name: "Remove shot.png" }).click();
    await page.getByRole("button", { name: "Remove plan.png" }).click();
    expect(await prompt.inputValue()).toBe("See   (new) for the colours");

    // The opened list lies above the form. The first Escape may close only the list, and the text
    // must still be there; the second closes the form without creating a card.
    await page.getByLabel("Model").click();
    await page.keyboard.press("Escape");
    await expect.poll(() => page.getByRole("listbox").count()).toBe(0);
    expect(await prompt.inputValue()).toContain("colours");
    await page.keyboard.press("Escape");
    await form(page).waitFor({ state: "hidden" });
    expect(await site.board.getCards()).toEqual([]);
  });

  it("in a column keeps its run settings after Escape, but not its text", async () => {
    const { url } = await serveFrame(boardAnswers);
    const page = await openPage(url);
    await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
    await page.getByRole("button", { name: "Add Card" }).click();
    const planMode = page.getByRole("switch", { name: "Start in plan mode" });
    await planMode.click();
    await page.getByLabel("Title").fill("Not now");
    await page.keyboard.press("Escape");
    await form(page).waitFor({ state: "hidden" });
    // No element is focused first: Enter opens the form again only because the focus went back to
    // the button that had opened it.
    await page.keyboard.press("Enter");
    expect(await page.getByLabel("Title").inputValue()).toBe("");
    expect(await planMode.getAttribute("aria-checked")).toBe("false");
  });

  it("can be restored after Escape and a reload, on any screen", async () => {
    const { url, calls } = await serveFrame(boardAnswers);
    const page = await openPage(url);
    await showForm(page);
    const start = page.getByRole("button", { name: "Start Task" });
    await start.press("Enter");
    await page.getByText("Give the task a title.", { exact: true }).waitFor();
    await page.getByLabel("Prompt", { exact: true }).fill("An hour's work");
    // The key that starts the task leads to the missing title.
    await page.keyboard.press("Control+Enter");
    await page.keyboard.type("Fix the login");
    await page.getByRole("switch", { name: "Start in plan mode" }).click();
    await page.keyboard.press("Escape");
    await page.getByText("Task discarded: “Fix the login”", { exact: true }).waitFor();
    // The task survives a reload while the form is open, and while the page only offers to restore it.
    await page.reload();
    await showBoard(page);
    await page.getByRole("button", { name: "Bring it back" }).press("Enter");
    await form(page).waitFor();
    await page.reload();
    await showBoard(page);

    // The form was open during the reload, so the user hasn't discarded the task.
    await page.getByText("Not created yet: “Fix the login”", { exact: true }).waitFor();
    // Leaves the board on purpose, so that the offer is taken up from a screen that doesn't show
    // the project.
    await page.getByRole("button", { name: "Back to All Projects" }).click();
    await page.getByRole("button", { name: "Go on writing" }).press("Enter");
    await form(page).waitFor();
    await page.getByRole("button", { name: "Create", exact: true }).click();
    await form(page).waitFor({ state: "hidden" });
    // The calls cover the whole test, so a single match also proves that the two attempts to start
    // without a title created nothing.
    expect(calls.filter(({ procedure }) => procedure === "board.createCard")).toMatchObject([
      { input: { title: "Fix the login", prompt: "An hour's work", columnId: "backlog" } },
    ]);
    // The task was created, so there is nothing to restore.
    expect(await page.getByText(/^(Task discarded|Not created yet)/).count()).toBe(0);
  });

  it("only creates the card if the project's files aren't on this computer", async () => {
    // An empty path is how this test describes a project without files here. Both procedures below
    // return the same object, so the list and the project itself agree.
    const project = { ...frameProjects[0], repoPath: "" };
    const answers = { ...boardAnswers, "project.get": () => project, "project.list": () => [project] };
    const { url, calls } = await serveFrame(answers);
    const page = await openPage(url);
    await showForm(page);
    await page.getByLabel("Title").fill("Fix the login");
    await page.getByText(/\+ Enter to create$/).waitFor();
    await page.getByText(/^Files can't be attached here/).waitFor();
    await page.getByRole("button", { name: "Start Task" }).press("Enter");
    await page.getByText("Browse only — the project's files aren't on this computer.").waitFor();
    // In the first test this key starts the task as well. Here it must create the card and leave
    // the session alone, which the recorded calls show.
    await page.getByLabel("Title").press("Control+Enter");
    await form(page).waitFor({ state: "hidden" });
    const asked = calls.map(({ procedure }) => procedure);
    expect(asked).toContain("board.createCard");
    expect(asked).not.toContain("session.start");
    // These would say that the project has no commits, or fail.
    const tools = page.getByRole("toolbar", { name: "Board" });
    // Counting doesn't wait, so without this the checks for missing buttons could pass before the
    // toolbar was drawn.
    await tools.getByRole("button", { name: "+ Column" }).waitFor();
    for (const name of ["Run Project", "Git", "CLAUDE.md"]) {
      expect(await tools.getByRole("button", { name, exact: true }).count()).toBe(0);
    }
    expect(await page.getByRole("button", { name: "Start all backlog tasks" }).count()).toBe(0);
  });

  it("can be linked to tickets and people", async () => {
    const { url, calls } = await serveFrame({ ...boardAnswers, ...ticketAnswers });
    const page = await openPage(url);
    await showForm(page);
    await page.getByLabel("Title").fill("Fix the login");
    await page.getByLabel("Marrowby ticket").selectOption("Pick an open ticket");
    await page.getByRole("combobox", { name: "Open Marrowby ticket" }).click();
    await page.getByRole("option", { name: "SHOP-7 Login fails (Open)" }).click();
    await page.getByPlaceholder("Search tickets...").fill("log");
    await page.getByRole("button", { name: "#17 Login (Shop)" }).click();
    await page.getByRole("button", { name: "+ Assign primary (optional)" }).click();
    await page.getByRole("button", { name: "Me (Ann)" }).click();
    await page.getByRole("button", { name: "Create", exact: true }).click();
    await form(page).waitFor({ state: "hidden" });
    expect(calls.filter(({ procedure }) => procedure === "board.createCard")).toMatchObject([
      {
        input: {
          title: "Fix the login",
          marrowbyIssueKey: "SHOP-7",
          marrowbyIssueTitle: "Login fails",
          teamworkTicketId: 17,
          primaryAssigneeUserId: 5,
        },
      },
    ]);
  });
});
