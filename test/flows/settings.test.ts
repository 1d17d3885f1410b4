/*
 * Uses the settings in a real browser and compares what the page shows with what the server has
 * written to `config.json`. Most tests begin with `startWithProject`, which prepares a project and
 * a nearly empty configuration before it starts the server, and then reach a tab through
 * `openSettings`. They check that choices and typed text survive a closed dialog, a reload or a
 * closed page, and that failed saves are shown without damaging the file. The test of the release
 * news uses a served frame with faked responses instead.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { makeRepo, openPage, openSandbox, runProgram, startServer } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";

const dialog = (page: Page, name = "Settings") => page.getByRole("dialog", { name, exact: true });
/**
 * By default, Playwright also accepts a part of the name, so "Save" would match "Save global
 * defaults" too.
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function openSettings(page: Page, section: string, tab: string): Promise<void> {
  // The shortcut works only when the page listens for it, so the heading is awaited first.
  await page.getByRole("heading", { name: "All Projects" }).waitFor();
  await page.keyboard.press("Control+Shift+S");
  await dialog(page)
    .getByRole("navigation", { name: "Settings sections" })
    .getByRole("button", { name: section, exact: true })
    .click();
  await dialog(page).getByRole("button", { name: tab, exact: true }).click();
}

async function startWithProject() {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox });
  await runProgram(sandbox, ["add", repo]);
  const configFile = join(sandbox.dataDir, "config.json");
  // The user may have written the file by hand, without the usual settings.
  await writeFile(configFile, "{}");
  const server = await startServer(sandbox);
  // Reads the file anew at each call, so it shows what has reached the disk and not what the page
  // believes.
  const stored = async () => JSON.parse(await readFile(configFile, "utf8"));
  return { sandbox, url: server.url, configFile, stored };
}

it("stores choices and typed text at once, for all windows", async () => {
  const { sandbox, url, stored } = await startWithProject();
  const page = await openPage(url);

  // The user only uses the keyboard.
  await openSettings(page, "You", "This machine");
  await dialog(page).getByText("Backlog").waitFor();
  await page.getByLabel("Open links in").focus();
  await page.keyboard.press("Enter");
  // The letters are typed into the opened list and select the entry that begins with them; Enter
  // then confirms "Firefox".
  await page.keyboard.type("fire");
  await page.keyboard.press("Enter");
  await expect.poll(async () => (await stored()).linkBrowser).toBe("firefox");
  // The control was disabled while it saved, and gets the focus back.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Firefox");
  // Tab moves on from the control that has just regained the focus. If the focus had been lost
  // while saving, the path would be typed somewhere else.
  await page.keyboard.press("Tab");
  await page.keyboard.type(sandbox.home);
  // The dialog closes while the field has the focus.
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });
  await expect.poll(async () => (await stored()).projectBrowseStartPath).toBe(sandbox.home);

  // The second window has seen none of the input, so it can only show what was stored.
  const second = await openPage(url, { beside: page });
  await openSettings(second, "You", "This machine");
  await second.getByLabel("Open links in").getByText("Firefox").waitFor();
  expect(await second.getByLabel("Default browse start path").inputValue()).toBe(sandbox.home);
});

/** Each function ends the page, and returns the one that the user sees next. */
const pageEnds: Record<string, (page: Page, url: string) => Promise<Page>> = {
  async reloaded(page) {
    await page.reload();
    return page;
  },
  async closed(page, url) {
    // The next page is opened first, so the user always has one left when this one closes.
    const next = await openPage(url, { beside: page });
    // Playwright normally closes a page without running its `beforeunload` handlers. With this
    // option they run, but the call doesn't wait until the page is closed, so callers have to poll
    // for the result.
    await page.close({ runBeforeUnload: true });
    return next;
  },
};

it.each(Object.entries(pageEnds))(
  "stores the text of the focused field when the page is %s",
  async (_, end) => {
    const { url, stored } = await startWithProject();
    const page = await openPage(url);
    await openSettings(page, "Connections", "Cloudflare");
    // The text is typed key by key, and neither Enter nor Tab follows. The field still has the
    // focus when the page ends.
    await page.getByLabel("Cloudflare Account ID").pressSequentially("0123");
    const next = await end(page, url);
    await expect.poll(async () => (await stored()).cloudflareAccountId).toBe("0123");

    // An incomplete address isn't stored, but stays in its field.
    await openSettings(next, "Connections", "Cloudflare");
    await next.getByLabel("Client review base URL").pressSequentially("https://rev");
    const last = await end(next, url);
    await openSettings(last, "Connections", "Cloudflare");
    await expect.poll(() => last.getByLabel("Client review base URL").inputValue()).toBe("https://rev");
  },
);

it("keeps unsaved changes while the settings are open, and saved ones after a reload", async () => {
  const { url, stored } = await startWithProject();
  const page = await openPage(url);
  await openSettings(page, "How work runs", "Card defaults");
  await page.getByLabel("Effort Level").first().selectOption("Low");
  // Switching to another tab and back must not drop the choice, although nothing has been saved
  // yet.
  await button(page, "Templates").click();
  await button(page, "Card defaults").click();
  await expect.poll(() => page.getByLabel("Effort Level").first().inputValue()).toBe("low");
  // The change was made on another tab than the one now shown, so the question has to name the
  // place where it is.
  await button(page, "About").click();
  await page.keyboard.press("Escape");
  const question = dialog(page, "Unsaved changes");
  await question.getByText('"How work runs → Card defaults"').waitFor();
  await question.getByRole("button", { name: "Stay" }).click();
  await button(page, "Save global defaults").click();
  await page.getByText("Global card defaults saved").waitFor();
  // The test chose only the effort, but the model is stored as well, because the defaults are
  // saved as a whole.
  expect((await stored()).cardDefaults).toMatchObject({ effort: "low", model: "claude-opus-5-5" });

  await button(page, "Templates").click();
  await button(page, "+ New template").click();
  await page.getByRole("textbox", { name: "Prompt" }).fill("Look for dead links.");
  // The first attempt lacks a name and is refused. The prompt must stay in its field, since only
  // the name is filled in before the second attempt.
  await button(page, "Save").click();
  await page.getByText("Name and prompt are required").waitFor();
  await page.getByRole("textbox", { name: "Name" }).fill("Links");
  await button(page, "Save").click();
  // This button exists only once the template is in the list, so the dialog isn't closed before
  // the template has been saved.
  await button(page, "Edit Links").waitFor();
  await page.keyboard.press("Escape");

  await page.reload();
  await openSettings(page, "How work runs", "Templates");
  await button(page, "Edit Links").waitFor();
  await button(page, "Card defaults").click();
  await expect.poll(() => page.getByLabel("Effort Level").first().inputValue()).toBe("low");

  // A change that is being saved isn't lost, so the page doesn't ask about it.
  await page.route(/config\.set/, (route) => setTimeout(() => void route.continue(), 500));
  await page.getByLabel("Effort Level").first().selectOption("Max");
  await button(page, "Save global defaults").click();
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });
  // The file is read once, without polling. The dialog may therefore disappear only after the
  // delayed request has stored the choice.
  expect((await stored()).cardDefaults.effort).toBe("max");
});

it("shows errors next to the control that couldn't be saved", async () => {
  const { url, configFile } = await startWithProject();
  const page = await openPage(url);
  await openSettings(page, "You", "This machine");
  await page.getByLabel("Default browse start path").waitFor();
  // The file is damaged only after the settings have been loaded, so the page shows usual controls
  // and the error first occurs when it saves.
  await writeFile(configFile, "{ damaged");

  await page.getByLabel("Open links in").click();
  await page.getByRole("option", { name: "Firefox" }).click();
  const refusal = dialog(page).getByText("could not be read; refusing to overwrite it.");
  await refusal.waitFor();
  // A choice that couldn't be saved falls back to the stored one. Typed text, by contrast, stays
  // in its field below, so the user doesn't have to type it again.
  expect(await page.getByLabel("Open links in").textContent()).toBe("System default");

  const path = page.getByLabel("Default browse start path");
  await path.fill("/none/at/all");
  await path.press("Enter");
  // The locator is evaluated anew each time, so it now finds one message for each of the two
  // controls. The first must not vanish when the second appears.
  await expect.poll(() => refusal.count()).toBe(2);
  expect(await path.inputValue()).toBe("/none/at/all");
  expect(await readFile(configFile, "utf8")).toBe("{ damaged");
});

it("shows the news of three releases once in the desktop application", async () => {
  const { url } = await serveFrame();
  // The page starts empty, so that the faked responses are in place before the application loads
  // for the first time. The user agent makes it look like the desktop application.
  const page = await openPage("about:blank", { userAgent: "Mozilla/5.0 Chrome/130.0 Electron/33.0" });
  const releases = ["1.3.0", "1.2.0", "1.1.0", "1.0.0"].map((version) => ({
    version,
    date: "2026-03-02",
    entries: [{ id: "a", type: "new", title: `News of ${version}`, summary: "" }],
  }));
  await page.route("**/changelog.json", (route) => route.fulfill({ json: { releases } }));
  await page.route("**/api/health", (route) => route.fulfill({ json: { app: "plenara", version: "1.3.0" } }));
  await page.goto(url);
  // `localStorage` belongs to the address of a page, so it can be filled only after the page has
  // been loaded once. The reload then lets the application start with these values.
  await page.evaluate(() => {
    localStorage.setItem("vintrel:lastSeenVersion", "1.0.0");
    localStorage.setItem("voxbury:appMode", "focus");
  });
  await page.reload();
  const news = dialog(page, "What's new");
  await news.waitFor();
  const titles = await news.getByText(/^News of/).allTextContents();
  // The last version seen is 1.0.0, so its own news is left out and the three later releases
  // remain. The sets ignore the order, and titles that are shown more than once.
  expect(new Set(titles)).toEqual(new Set(["News of 1.3.0", "News of 1.2.0", "News of 1.1.0"]));
  await button(page, "Got it").click();
  await news.waitFor({ state: "detached" });

  await page.reload();
  await page.getByRole("heading", { name: "Plenara · Focus" }).waitFor();
  // `count()` doesn't wait for anything, so a 0 taken too early would prove nothing. The page is
  // first given time to finish its requests.
  await page.waitForLoadState("networkidle");
  expect(await news.count()).toBe(0);
});

it("renames and hides clients without offering a gallery that is switched off", async () => {
  const { sandbox, url } = await startWithProject();
  const design = { projectSlug: "joes", projectName: "joes", type: "dna", version: 4 };
  const published = { ...design, url: "https://designs.example/joes/v4/", publishedAt: "2026-01-01" };
  // The server is already running here, but the page isn't open yet, so the client is in the
  // history before the settings ask for it.
  await writeFile(join(sandbox.dataDir, "publish-history.json"), JSON.stringify({ publishes: [published] }));
  const page = await openPage(url);
  await openSettings(page, "Brand", "Showcase");
  await button(page, "Manage clients").click();
  await page.getByLabel("joes", { exact: true }).fill("Joe's");
  await page.keyboard.press("Enter");
  await page.getByText("Client names saved").waitFor();
  // The button still goes by "joes" after the client has been renamed to "Joe's".
  await button(page, "Hide joes").click();
  // The exact match is the point of the check: if the message went on to offer the gallery, its
  // text would be longer and wouldn't be found.
  await page.getByText("Client hidden.", { exact: true }).waitFor();
});
