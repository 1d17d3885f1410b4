/*
 * Checks the frame around the screens: how it starts, what it loads and redraws, links, shortcuts,
 * focus, announcements, and how it copes with lost files or a lost server. Nearly everything runs
 * against faked answers, and the last test uses a real server and the command line. Tests steer
 * the page by changing variables that the answers read, by intercepting requests in the browser,
 * or by dispatching events on its window. An interception affects later requests only, so it has
 * to be in place before the load or click that it concerns.
 */
import { basename } from "node:path";
import { gzipSync } from "node:zlib";
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { expectPageError, makeRepo, openPage, openSandbox, runProgram, startServer } from "../bench/index.js";
import { listedCard, serveBoard } from "./board-page.js";
import { cardAnswers, servedCard } from "./card-page.js";
import { recordRedraws } from "./drawn-changes.js";
import { frameProjects, serveFrame } from "./frame-page.js";

/**
 * Must match the whole heading, because titles such as "Plenara · Focus" share words with others.
 */
const heading = (page: Page, name: string) => page.getByRole("heading", { name, exact: true });
/** Serves projects that have one card, "Homepage". */
const serveCard = (changed = {}) =>
  serveBoard(
    { cards: [listedCard("7", "backlog", { title: "Homepage" })], dependencies: [] },
    { ...cardAnswers, "board.getCard": () => servedCard, ...changed },
  );
const backlog = (page: Page) => page.getByRole("region", { name: "Backlog" });
/**
 * Recognises the Git history by its way back to the board.
 */
const gitHistory = (page: Page) => page.getByRole("button", { name: "Back to Board" });
/**
 * Leaves out the origin, whose port can differ from run to run.
 */
const pathOf = (page: Page) => page.evaluate(() => location.pathname + location.search + location.hash);

describe("the start", () => {
  it("applies a light theme before any module runs", async () => {
    const { url } = await serveFrame();
    const page = await openPage(url);
    // Storage belongs to an origin, so the page has to be open before the theme can be stored. The
    // reload below is what gets tested.
    await page.evaluate(() =>
      localStorage.setItem("voxbury-appearance", JSON.stringify({ themeId: "iris-light" })),
    );
    // The handler neither answers nor aborts, so the scripts stay pending. A class that appears
    // nevertheless can't come from them.
    await page.route("**/assets/*.js", () => {});
    // The load event would wait for the pending scripts, so this waits just until the document
    // starts to arrive.
    await page.reload({ waitUntil: "commit" });
    await expect.poll(() => page.evaluate(() => document.documentElement.className)).toBe("light");
  });

  it("reports that the page's own script can't be loaded", async () => {
    const { url } = await serveFrame();
    const page = await openPage(url);
    await heading(page, "All Projects").waitFor();
    expectPageError(page, "ERR_FAILED");
    await page.route("**/assets/index.*.js", (route) => route.abort());
    await page.reload();
    // The page's own script draws nothing here, so the message has to come from something that
    // doesn't depend on it.
    await expect
      .poll(() => page.locator("#root pre").innerText())
      .toMatch(/^Plenara failed to start\.\n\nScript/);
  });
});

describe("the page", () => {
  it("loads little at the start", async () => {
    const { url } = await serveFrame();
    // Starts on an empty page so that the listener below is registered before the first request.
    const page = await openPage("about:blank");
    const sizes = { script: 0, stylesheet: 0 };
    page.on("requestfinished", async (request) => {
      const type = request.resourceType();
      if (type !== "script" && type !== "stylesheet") return;
      const body = await (await request.response())?.body();
      // Compresses the body here, so the limits hold for gzipped sizes whether or not the server
      // compresses its answers.
      sizes[type] += body ? gzipSync(body).length : 0;
    });
    await page.goto(url, { waitUntil: "networkidle" });
    await heading(page, "All Projects").waitFor();
    // Without this, the upper limits would also hold if no script had been counted.
    expect(sizes.script).toBeGreaterThan(0);
    expect(sizes.script).toBeLessThanOrEqual(230_000);
    expect(sizes.stylesheet).toBeLessThanOrEqual(19_000);
  });

  it("redraws nothing while polls bring nothing new", async () => {
    // Many projects, each with its own id, slug and name. Number 7, for example, gets the id
    // "0000000000000007" and the slug "project-7", which the link below uses.
    const projects = Array.from({ length: 60 }, (_, index) => ({
      ...frameProjects[0],
      id: `${index}`.padStart(16, "0"),
      slug: `project-${index}`,
      name: `Project ${index}`,
    }));
    const site = await serveCard({ "project.list": () => projects });
    const page = await openPage(`${site.url}/?openCard=project-7/1`);
    await heading(page, "Homepage").waitFor();
    await page.keyboard.press("Escape");
    await backlog(page).waitFor();
    // Records while the page sends more than ten further requests. If 40 were answered before, it
    // waits for at least 51, so the polls have really run when the list of redraws is compared.
    const drawn = await recordRedraws(page, () => {
      const asked = site.calls.length;
      return expect.poll(() => site.calls.length).toBeGreaterThan(asked + 10);
    });
    expect(drawn).toEqual([]);
  });
});

describe("links", () => {
  it("open a card by its project's name, and Escape closes it", async () => {
    const { url } = await serveCard();
    // No project has the slug "shop": the one named "Shop" has "shop-2", so the name must be what
    // matches. Of the address, just `openCard` may vanish, and `x=1` stays.
    const page = await openPage(`${url}/?openCard=shop/7&x=1`);
    await heading(page, "Homepage").waitFor();
    expect(await pathOf(page)).toBe("/?x=1");
    await page.keyboard.press("Escape");
    await backlog(page).waitFor();
  });

  it("open a design in the studio, and disappear from the address when the user leaves it", async () => {
    const { url } = await serveFrame();
    const page = await openPage(`${url}/#/studio/one`);
    await heading(page, "Plenara · Studio (Alpha)").waitFor();
    // Changing the hash leads to another design without loading the page again.
    await page.evaluate(() => {
      location.hash = "#/studio/two";
    });
    await page.evaluate(() => window.dispatchEvent(new CustomEvent("voxbury:open-focus")));
    await heading(page, "Plenara · Focus").waitFor();
    expect(await pathOf(page)).toBe("/");
    // If the studio's hash were still in the address, the reload would lead back to the studio.
    await page.reload();
    await heading(page, "Plenara · Focus").waitFor();
  });
});

describe("shortcuts", () => {
  it("work unless something else handles the key or a dialog is open", async () => {
    const { url } = await serveCard();
    const page = await openPage(`${url}/?openCard=site/7`);
    await heading(page, "Homepage").waitFor();
    await page.keyboard.press("Escape");
    await backlog(page).waitFor();

    // AltGr types a character, and a terminal or an editor may need the key itself.
    await page.keyboard.press("Control+Alt+g");
    // The event reaches the body before it bubbles to the document and the window, so a listener
    // there finds it already handled.
    await page.evaluate(() => {
      document.body.onkeydown = (event) => event.preventDefault();
    });
    await page.keyboard.press("Control+g");
    expect(await backlog(page).isVisible()).toBe(true);
    await page.evaluate(() => {
      document.body.onkeydown = null;
    });
    // The same keys work once the handler is gone, so it was the handler that held them back
    // before.
    await page.keyboard.press("Control+g");
    await gitHistory(page).waitFor();

    await page.keyboard.press("Control+Shift+S");
    const settings = page.getByRole("dialog", { name: "Settings" });
    await settings.waitFor();
    await page.keyboard.press("Control+g");
    await page.keyboard.press("Escape");
    await settings.waitFor({ state: "detached" });
    // The Git history is still there after the dialog has closed, so the Control+g pressed over
    // the dialog didn't change the screen.
    await gitHistory(page).waitFor();
  });
});

it("moves the focus into each screen that the user opens", async () => {
  const { url } = await serveCard();
  const page = await openPage(url);
  const screens = page.getByRole("navigation", { name: "Screens" });
  for (const [name, title] of [
    ["Inbox", "Inbox – Plenara"],
    ["Cowork", "Cowork – Plenara"],
    ["Voxbury", "Plenara"],
  ] as const) {
    // Pressing Enter puts the focus on the button first. In each round it must therefore move to
    // the main element anew and can't just have stayed there.
    await screens.getByRole("button", { name }).press("Enter");
    await expect.poll(() => page.title()).toBe(title);
    await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("MAIN");
  }
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  await backlog(page).waitFor();
  // The way back from a board has to move the focus as well, not just the navigation between
  // screens.
  await page.getByRole("button", { name: "Back to All Projects" }).press("Enter");
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("MAIN");
});

it("announces to screen readers that a task needs input, even if another project is open", async () => {
  const session = {
    kind: "card",
    projectSlug: "site",
    projectName: "Site",
    taskId: "c1",
    taskTitle: "Homepage",
  };
  const now = new Date().toISOString();
  // The answer below reads this at each request, so changing it reaches the page with its next
  // poll.
  let needsInput = false;
  const { url } = await serveFrame({
    "project.activeSessions": () => [
      { ...session, state: "running", needsInput, columnId: "in-progress", startedAt: now, updatedAt: now },
    ],
  });
  const page = await openPage(url);
  await page.getByText("Homepage").first().waitFor();
  // Waits for the text to be attached, not visible, because a message for screen readers may be
  // hidden from view.
  const isTold = () =>
    page
      .getByRole("status", { name: "Agents" })
      .getByText("Homepage needs input")
      .waitFor({ state: "attached" });
  needsInput = true;
  await isTold();
  needsInput = false;
  // The session belongs to "Site", so from here on its project isn't the open one.
  await page.getByRole("navigation", { name: "Projects" }).getByText("Shop", { exact: true }).click();
  await page.getByText("Homepage needs input").waitFor({ state: "detached" });
  // Lets one more answer without a need for input arrive while "Shop" is open, so that the change
  // below is a new event and not a leftover of the first.
  await page.waitForResponse((response) => response.url().includes("activeSessions"));
  needsInput = true;
  await isTold();
});

it("scrolls a long list of active sessions, but not the whole sidebar", async () => {
  const now = new Date().toISOString();
  const work = { kind: "card", state: "running", columnId: "in-progress", startedAt: now, updatedAt: now };
  // The sessions run from "Page 0" to "Page 11". The test waits for the last one, so the list is
  // complete when the sidebar is measured.
  const sessions = Array.from({ length: 12 }, (_, at) => ({
    ...{ ...work, taskId: `c${at}`, taskTitle: `Page ${at}` },
    ...{ projectSlug: "site", projectName: "Site" },
  }));
  const { url } = await serveFrame({ "project.activeSessions": () => sessions });
  const page = await openPage(url);
  await page.getByText("12 active sessions").waitFor();
  const sidebar = page.getByRole("navigation", { name: "Projects" });
  await sidebar.getByText("Page 11", { exact: true }).waitFor();
  // The difference is how far the sidebar itself could scroll. With 0, its content fits, and a
  // list that is too long has to scroll within its own area.
  expect(await sidebar.evaluate((all) => all.scrollHeight - all.clientHeight)).toBe(0);
});

describe("a part that can't be loaded", () => {
  it("shows an error in its place, and loads when the user opens it again", async () => {
    const { url } = await serveFrame();
    const page = await openPage(url);
    await heading(page, "All Projects").waitFor();
    expectPageError(page, "ERR_FAILED");
    await page.route("**/assets/client-emails-view.*", (route) => route.abort());
    await page.getByRole("button", { name: "Client Emails" }).click();
    const failure = page.getByRole("alert");
    // The message must stay inside the page: the buttons of the sidebar are used right after it.
    await expect.poll(() => failure.innerText()).toContain("This part of Plenara could not be shown.");

    await page.getByRole("button", { name: "All Projects", exact: true }).click();
    await heading(page, "All Projects").waitFor();
    // Has to come before the second click, which requests the file again.
    await page.unroute("**/assets/client-emails-view.*");
    await page.getByRole("button", { name: "Client Emails" }).click();
    await heading(page, "Client Emails").waitFor();
  });

  it("shows no error if it isn't visible, like the editor's colours", async () => {
    const { url } = await serveFrame({
      "config.get": () => ({ editor: { palette: "dracula" }, mintedTokens: {} }),
    });
    // The file is requested during the first load, so both the expected error and the interception
    // must be set up before the address is opened.
    const page = await openPage("about:blank", { expectErrors: ["ERR_FAILED"] });
    await page.route("**/assets/editor-palette-style.*", (route) => route.abort());
    // Starts waiting before the navigation, because the request may fail before `goto` returns.
    const missing = page.waitForEvent("requestfailed", (request) => /palette-style/.test(request.url()));
    await page.goto(url);
    await missing;
    // Opening another part afterwards shows that the page still works, and gives an alert time to
    // appear before they are counted.
    await page.getByRole("button", { name: "Client Emails" }).click();
    await heading(page, "Client Emails").waitFor();
    expect(await page.getByRole("alert").count()).toBe(0);
  });
});

it("reports on an open page that Plenara was updated, even if a screen's files are gone", async () => {
  const { url } = await serveFrame();
  const page = await openPage(url);
  await heading(page, "All Projects").waitFor();
  // Imitates a user who returns to the window.
  const comeBack = () => page.evaluate(() => window.dispatchEvent(new Event("focus")));
  // The page returns once while the served document is unchanged, before the update is faked.
  await comeBack();
  expectPageError(page, "ERR_FAILED");
  await page.route("**/assets/client-emails-view.*", (route) => route.abort());
  // Fakes the update by changing the name of the script in the served document. The running page
  // keeps its old script, so it can notice the difference if it fetches the document again.
  await page.route(`${url}/`, async (route) => {
    const answer = await route.fetch();
    const body = (await answer.text()).replace(/assets\/index\.[0-9a-f]+\.js/, "assets/index.0123456789.js");
    await route.fulfill({ response: answer, body });
  });
  await page.getByRole("button", { name: "Client Emails" }).click();
  // The same failure as in the test of a part that can't be loaded, but now the reason given is
  // the update. The `s` flag lets the dot match line breaks between the message and "Reload".
  await expect.poll(() => page.getByRole("alert").innerText()).toMatch(/^Plenara was updated\..*Reload/s);

  await page.getByRole("button", { name: "All Projects", exact: true }).click();
  // The message belonged to the failed screen and goes with it. So the one awaited below must come
  // from returning to the window.
  expect(await page.getByText("Plenara was updated.").count()).toBe(0);
  for (const _ of [1, 2]) await comeBack();
  await page.getByText("Plenara was updated.").waitFor();
});

describe("a page without its server", () => {
  it("keeps its content, and continues by itself once the server answers", async () => {
    const site = await serveFrame();
    const page = await openPage(site.url);
    // The fallback is for the type checker, which can't know that the list has a first entry.
    const name = page.getByText(frameProjects[0]?.name ?? "", { exact: true });
    await name.waitFor();
    expectPageError(page, /ERR_|Failed to load/);
    // The requests fail in the browser and don't reach the faked server, so `site.calls` stands
    // still until the interception is removed.
    await page.route("**/trpc/**", (route) => route.abort());
    const asked = site.calls.length;
    // Shows that the page goes on asking while its requests fail. The project's name must still be
    // visible after that.
    await page.waitForRequest("**/trpc/**project.list**", { timeout: 30_000 });
    expect(await name.isVisible()).toBe(true);
    // The new name exists nowhere else, so seeing it proves that the page took a fresh answer
    // without a reload or a click.
    site.procedures.set("project.list", () => [{ ...frameProjects[0], name: "Renamed" }]);
    await page.unroute("**/trpc/**");
    await page.getByText("Renamed", { exact: true }).waitFor();
    expect(site.calls.length).toBeGreaterThan(asked);
  });
});

it("stays on its screen if a link leads to one that is switched off", async () => {
  const { url } = await serveCard({
    "capabilities.features": () => ({
      features: [{ id: "page-cowork", groupId: "page", enabled: false, label: "Cowork" }],
    }),
  });
  const page = await openPage(`${url}/?openCard=site/7`);
  await heading(page, "Homepage").waitFor();
  // The event asks for something on the Cowork screen, which is switched off above. The page must
  // say so and leave the open card alone.
  await page.evaluate(() => {
    const detail = { siteId: "1" };
    window.dispatchEvent(new CustomEvent("voxbury:open-site-update", { detail }));
  });
  await page.getByText("Cowork is switched off.").waitFor();
  expect(await heading(page, "Homepage").isVisible()).toBe(true);
});

describe("a hidden page", () => {
  it.each([
    ["goes on asking for sessions alone, once it may notify", "granted", ["session.list"]],
    ["asks for nothing while it may not", "denied", []],
  ] as const)("%s", async (_, permission, expected) => {
    const site = await serveCard();
    const page = await openPage(`${site.url}/?openCard=site/7`);
    // Such a script runs from the next load on, which is why the page is opened a second time
    // below. The getter reads the session's storage at each access, so the test can hide the page
    // later without another load.
    await page.addInitScript((answer) => {
      Object.assign(window, { Notification: { permission: answer } });
      Object.defineProperty(document, "visibilityState", {
        get: () => (sessionStorage.getItem("hidden") ? "hidden" : "visible"),
      });
    }, permission);
    await page.goto(`${site.url}/?openCard=site/7`);
    await heading(page, "Homepage").waitFor();
    // Changing the state alone would go unnoticed: the browser sends no event for a faked state,
    // so the test dispatches it.
    await page.evaluate(() => {
      sessionStorage.setItem("hidden", "1");
      document.dispatchEvent(new Event("visibilitychange"));
    });
    // Requests that were already sent may still arrive.
    await page.waitForTimeout(2_000);
    const before = site.calls.length;
    await page.waitForTimeout(7000);
    // Looks just at calls after the pause, and counts each procedure once however often it was
    // polled. Three calls of "session.list" give one entry, and a silent page gives an empty list.
    const asked = new Set(site.calls.slice(before).map(({ procedure }) => procedure));
    expect([...asked]).toEqual(expected);
  });
});

it("shows a project that was added on the command line, and stores the user's settings", async () => {
  const sandbox = openSandbox();
  await runProgram(sandbox, ["config", "set", "getStartedDismissed", "true"]);
  const { url } = await startServer(sandbox);
  const page = await openPage(url);
  await heading(page, "All Projects").waitFor();
  // The project is added while the page is open, so the page has to find it by itself. The click
  // below allows 30 seconds for that.
  const repo = await makeRepo({ sandbox });
  expect(await runProgram(sandbox, ["add", repo])).toMatchObject({ code: 0 });
  await page.getByText(basename(repo), { exact: true }).first().click({ timeout: 30_000 });
  await backlog(page).waitFor();

  // Used before and after the reload, as the reload closes the settings.
  const openEditorSettings = async () => {
    await page.keyboard.press("Control+Shift+S");
    await page.getByRole("button", { name: "Editor", exact: true }).click();
    return page.getByLabel("Key bindings");
  };
  await (await openEditorSettings()).selectOption("vim");
  // Reads the setting through the command line, so it must have been stored outside the browser.
  // Polls, because saving may take longer than the selection.
  await expect
    .poll(async () => (await runProgram(sandbox, ["config", "get", "editor"])).stdout)
    .toContain("vim");
  await page.reload();
  await heading(page, "All Projects").waitFor();
  const keys = await openEditorSettings();
  // The field may show its default until the stored settings have arrived, so one immediate look
  // could be too early.
  await expect.poll(() => keys.inputValue()).toBe("vim");
});
