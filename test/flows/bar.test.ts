/*
 * Drives the page's top bar in a browser while the test itself answers the server calls. A test
 * builds its answers, passes them to `serveFrame`, opens the returned address and then works
 * through roles, titles and visible text. The answers are closures over plain variables, so
 * assigning to `repo.refusal`, `repo.current` or `isPending` changes what the page gets from its
 * next call. A call that is meant to fail is announced with `expectPageError` before the action
 * that causes it.
 */
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { expectPageError, openPage } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";

const bar = (page: Page) => page.getByRole("banner");
/**
 * Returns the texts of the visible entries in document order. An entry can stay in the document
 * while CSS hides it, and `visibilityProperty` makes the check count `visibility: hidden` as
 * hidden too.
 */
const entries = (page: Page) =>
  bar(page)
    .locator("[data-entry]")
    .evaluateAll((all) =>
      all
        .filter((entry) => entry.checkVisibility({ visibilityProperty: true }))
        .map((entry) => entry.textContent),
    );

/** Narrower than any entry of the bar. */
const STEP_PX = 20;

/**
 * Narrows the window until the bar has no room for an entry, and returns that width. It depends on this machine's
 * fonts.
 */
async function narrowUntilHidden(page: Page, entry: string): Promise<number> {
  let width = page.viewportSize()?.width ?? 0;
  // Because a step is narrower than an entry, the loop stops at the first width that costs the bar
  // this entry, before the next one has to go as well. If the entry is already hidden, the width
  // comes back unchanged.
  while ((await entries(page)).includes(entry)) {
    width -= STEP_PX;
    await page.setViewportSize({ width, height: 500 });
    // The first callback runs before the resized frame is painted and the second one in the frame
    // after it. Reading the entries earlier could still show the old layout and narrow the window
    // one step too far.
    await page.evaluate(
      () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
    );
  }
  return width;
}

const checkout = z.object({ branch: z.string(), stashFirst: z.boolean().default(false) });

/** A repository whose branches can be switched, unless `refusal` is set. */
function repository() {
  // Both fields are read at the time of each call, so a test can change them while the page is
  // open.
  const repo = { current: "main", refusal: "" };
  const branches = ["main", "fix/login", "feature"].map((name) => ({ name, isRemote: false }));
  return {
    repo,
    answers: {
      "project.branches": () => ({ current: repo.current, checkedOut: repo.current, branches }),
      "project.gitStatus": () => ({
        shape: "single",
        branch: repo.current,
        changedFiles: 2,
        insertions: 10,
        deletions: 0,
      }),
      "project.checkoutBranch": (input: unknown) => {
        const { branch, stashFirst } = checkout.parse(input);
        // A refusal stops only a plain switch. With `stashFirst` the switch succeeds although
        // `refusal` is still set, and a refused call leaves `current` as it was.
        if (repo.refusal && !stashFirst) throw new Error(repo.refusal);
        repo.current = branch;
        return { ok: true, branch, stashed: stashFirst };
      },
    },
  };
}

async function openProject(page: Page) {
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  // The git status arrives after the click, so this wait makes sure that the project's data is in
  // the bar. It needs the answers of `repository()`.
  await page.getByText("(2 files +10)").waitFor();
}

async function chooseBranch(page: Page, filter: string) {
  // The button is focused and not clicked, so the whole choice is made by keyboard. The filter
  // must be there before the typing starts, or the first letters would go to the button.
  await page.getByTitle("Switch branch").focus();
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Filter branches" }).waitFor();
  await page.keyboard.type(filter);
  await page.keyboard.press("Enter");
}

describe("the branch", () => {
  it("can be switched by keyboard, even with local changes", async () => {
    const { repo, answers } = repository();
    const { url } = await serveFrame(answers);
    const page = await openPage(url);
    await openProject(page);
    const branch = page.getByTitle("Switch branch");
    const hasFocus = () => branch.evaluate((element) => element === document.activeElement);
    // The capitals show that the filter ignores case: "LOGIN" finds "fix/login".
    await chooseBranch(page, "LOGIN");
    await expect.poll(() => branch.innerText()).toBe("fix/login");
    // Focus has to return to the branch button once the list closes, or a keyboard user would lose
    // their place.
    expect(await hasFocus()).toBe(true);

    repo.refusal = "error: Your local changes to the following files would be overwritten by checkout";
    // The refused checkout reaches the page as a status 500, and an unannounced page error fails
    // the test.
    expectPageError(page, "500");
    await chooseBranch(page, "feat");
    // The pattern matches the text of the failure as well as "Switched. …", so the same locator
    // finds the notice before and after the stash. That allows its two colours to be compared.
    const notice = bar(page)
      .getByRole("status")
      .filter({ hasText: /switch/i });
    const colour = () => notice.evaluate((element) => getComputedStyle(element).color);
    const ofFailure = await colour();
    await page.getByRole("button", { name: "Stash + switch" }).press("Enter");
    await page.getByText("Switched. Your prior working changes are stashed").waitFor();
    expect(await colour()).not.toBe(ofFailure);
    await expect.poll(() => branch.innerText()).toBe("feature");
    expect(await hasFocus()).toBe(true);

    // The notice stays until the user chooses another branch, so a narrow bar must still have room for that choice.
    await page.setViewportSize({ width: 640, height: 400 });
    await page.evaluate(() => document.documentElement.style.setProperty("--ui-scale", "1.18"));
    // A scroll width equal to the window's 640 pixels means that nothing sticks out sideways, even
    // with the larger scale.
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(640);
    repo.refusal = "";
    await chooseBranch(page, "login");
    await expect.poll(() => branch.innerText()).toBe("fix/login");

    // The user switches branches in a terminal, and the notice disappears because nothing is in the way any more.
    repo.refusal = "error: Your local changes to the following files would be overwritten by checkout";
    const stash = page.getByRole("button", { name: "Stash + switch" });
    await chooseBranch(page, "feat");
    await stash.waitFor();
    await page.getByRole("button", { name: "Dismiss" }).press("Enter");
    expect(await stash.count()).toBe(0);
    expect(await hasFocus()).toBe(true);
    // The refused choice brings the notice back. Then `current` changes without any action on the
    // page, so the page has to find out by asking again, which is why the wait may take 30
    // seconds.
    await chooseBranch(page, "feat");
    await stash.waitFor();
    repo.current = "main";
    await expect.poll(() => branch.innerText(), { timeout: 30_000 }).toBe("main");
    await expect.poll(() => stash.count()).toBe(0);
  });

  it("links to the card whose worktree has it checked out", async () => {
    const { repo, answers } = repository();
    // The worktree's folder ends in "abcde", and the button that leads to the card has that name.
    repo.refusal = "fatal: 'fix/login' is already used by worktree at '/trees/site/gh-12-abcde'";
    const { url } = await serveFrame(answers);
    const page = await openPage(url);
    await openProject(page);
    expectPageError(page, "500");
    // The card's screen may already request its terminal, which this test doesn't serve.
    expectPageError(page, "session.terminalBuffer");
    await chooseBranch(page, "login");
    const screen = () => page.getByRole("main").textContent();
    // The text is kept from before the click, so that the last check can tell that another screen
    // has replaced the board.
    const board = await screen();
    await page.getByRole("button", { name: "abcde", exact: true }).click();
    await expect.poll(() => page.getByText("branch held by task").count()).toBe(0);
    await expect.poll(screen).not.toBe(board);
  });
});

describe("the links to screens", () => {
  it("follow the user's choice in all windows", async () => {
    const { url } = await serveFrame();
    const page = await openPage(url);
    const other = await openPage(url, { beside: page });
    await expect.poll(() => entries(other)).toEqual(["Voxbury", "Cowork", "Inbox"]);
    await page.getByRole("button", { name: "Choose what shows in the bar" }).focus();
    await page.keyboard.press("Enter");
    // One step down reaches Cowork, and Space switches it off. The loop below then expects it to
    // be gone from the second window too, where nobody pressed a key.
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Space");
    for (const window of [page, other])
      await expect.poll(() => entries(window)).toEqual(["Voxbury", "Inbox"]);
    await page.keyboard.press("Escape");
    // An entry that the user took out of the bar must still be reachable through the More menu.
    await page.getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: "Cowork" }).click();
    await bar(page).getByRole("heading", { name: "Plenara · Cowork" }).waitFor();
  });

  it("move into the More menu in a narrow window", async () => {
    const row = { key: "s", kind: "session", short: "5h", label: "5-hour", utilization: 30, severity: null };
    const rows = [{ ...row, resetsAt: null, active: true }];
    const { url } = await serveFrame({
      ...repository().answers,
      "account.usage": () => ({ rows, fetchedAt: new Date().toISOString() }),
    });
    const page = await openPage(url);
    await openProject(page);
    // The meter has to be seen first. Otherwise the later count of 0 could just mean that its data
    // hadn't arrived.
    await page.getByRole("meter").waitFor();
    const width = await narrowUntilHidden(page, "Inbox");
    expect(await entries(page)).toEqual(["Voxbury", "Cowork"]);
    expect(await page.getByRole("meter").count()).toBe(0);
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(width);
    await page.getByRole("button", { name: "More" }).click();
    expect(await page.getByRole("menuitem").allInnerTexts()).toContain("Inbox");
    // Hiding an entry for lack of room must not be stored as the user's choice. If it were, the
    // entry would stay hidden in the wide window below.
    expect(await page.evaluate(() => localStorage.getItem("voxbury:navLayout"))).toBeNull();
    await page.setViewportSize({ width: 1280, height: 500 });
    await expect.poll(() => entries(page)).toEqual(["Voxbury", "Cowork", "Inbox"]);
    await page.getByRole("meter").waitFor();
  });
});

describe("missing tools", () => {
  it("are reported once the server has checked, and stay dismissed", async () => {
    const gh = {
      id: "gh",
      label: "GitHub CLI",
      level: "degraded",
      consequence: "No links.",
      remedy: "brew install gh",
    };
    let isPending = true;
    const { url } = await serveFrame({
      "dependencies.status": () =>
        isPending
          ? { pending: true, problems: [], newlyMissing: [] }
          : { pending: false, problems: [gh], newlyMissing: [], installable: ["gh"] },
      "dependencies.install": () => ({ ok: false, command: "brew install gh", output: "" }),
    });
    const page = await openPage(url);
    await page.getByRole("heading", { name: "All Projects" }).or(bar(page)).first().waitFor();
    // The first answers say that the check is still pending. The headline can appear only after
    // the page asks again, so its wait gets 30 seconds.
    isPending = false;
    const headline = page.getByRole("heading", { name: "GitHub CLI is not available." });
    await headline.waitFor({ timeout: 30_000 });
    await page.getByRole("button", { name: "Dismiss" }).click();
    await headline.waitFor({ state: "detached" });
    await page.reload();
    await bar(page).getByRole("button", { name: "More" }).waitFor();
    // A count of 0 would pass at once on a page that is still loading. The pause gives a headline
    // that wrongly returns the time to show up.
    await page.waitForTimeout(300);
    expect(await headline.count()).toBe(0);
  });
});

it("has room for every button next to the organizations, and explains why one can't be chosen", async () => {
  const { answers } = repository();
  const organizations = ["Mill", "Bakery"].map((name) => ({ uuid: name, name, active: false }));
  const { url } = await serveFrame({
    ...answers,
    "organizations.list": () => ({ organizations, active: null, available: true }),
    "organizations.use": () => {
      throw new Error("That organization's workspace is suspended.");
    },
  });
  const page = await openPage(url);
  await openProject(page);
  expectPageError(page, "500");
  await page.setViewportSize({ width: 390, height: 700 });
  await page.getByLabel("Organization the department features use").selectOption("Bakery");
  await page.getByText("That organization's workspace is suspended.").waitFor();
  // The click fails if another control covers the button.
  for (const name of ["More", "Choose what shows in the bar"]) {
    await bar(page).getByRole("button", { name }).click();
    // Closes whatever the click opened, so that it can't cover the next button.
    await page.keyboard.press("Escape");
  }
});
