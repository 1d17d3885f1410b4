/*
 * Drives the sidebar in a real browser against a served frame whose procedures come from a shelf
 * of projects. A test fills the shelf, serves its answers, opens the page and then compares the
 * drawn rows, the focus or the recorded calls with what it expects. Some tests replace single
 * procedures to make them fail, before serving or while the page is open. Since the page draws
 * after its requests return, most checks poll or wait for a text first.
 */
import type { Locator, Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { appPalettes } from "../../web-ui/theme/palettes.js";
import { expectPageError, openPage } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";
import { findFaintTexts, walkByTab } from "./kit-page.js";
import { ProjectShelf } from "./sidebar-page.js";

const sidebar = (page: Page) => page.getByRole("navigation", { name: "Projects" });
/**
 * The exact name matters, because "Bakery" would otherwise also match the button "Project actions
 * for Bakery".
 */
const row = (page: Page, name: string) => sidebar(page).getByRole("button", { name, exact: true });

/** Returns the titles of the rows in their order, including groups. */
const rows = (page: Page) =>
  sidebar(page)
    .locator("[data-drag-item]")
    .evaluateAll((items) => items.map((item) => item.querySelector("[title]")?.getAttribute("title")));

/**
 * Share is the part of the target's height at which the pointer lets go: 0.2 is near its upper
 * edge, 0.5 its middle.
 */
async function dragTo(page: Page, from: Locator, to: Locator, share: number): Promise<void> {
  // Both boxes are measured before the button goes down, so rows that move during the drag don't
  // change the destination. A box is null if the element isn't visible.
  const [start, end] = [await from.boundingBox(), await to.boundingBox()];
  if (!start || !end) throw new Error("Not on the screen");
  await page.mouse.move(start.x + 60, start.y + start.height / 2);
  await page.mouse.down();
  // The steps send several move events on the way instead of a single jump to the end.
  await page.mouse.move(end.x + 70, end.y + end.height * share, { steps: 5 });
  await page.mouse.up();
}

describe("projects and groups", () => {
  it("can be sorted by mouse, and keep their order after a reload", async () => {
    const shelf = new ProjectShelf("Bakery", "Museum", "Shop");
    const { url } = await serveFrame(shelf.answers);
    const page = await openPage(url);
    // Dropping in the upper part of Bakery's row puts Shop before it.
    await dragTo(page, row(page, "Shop"), row(page, "Bakery"), 0.2);
    await expect.poll(() => rows(page)).toEqual(["Shop", "Bakery", "Museum"]);

    await page.getByRole("button", { name: "Toggle sidebar view" }).click();
    await page.getByRole("button", { name: "+ Group" }).click();
    await page.keyboard.type("Clients");
    await page.keyboard.press("Enter");
    await row(page, "Clients").click();
    // An open group without projects shows this text, which serves as the place to drop the first
    // one.
    await dragTo(page, row(page, "Museum"), page.getByText("Empty group"), 0.5);
    await expect.poll(() => rows(page)).toEqual(["Clients", "Museum", "Shop", "Bakery"]);
    // The shelf numbers groups by their count, so the first one it creates is "group-0".
    expect(shelf.projects.find(({ name }) => name === "Museum")?.parentFolderId).toBe("group-0");

    await page.reload();
    // The open group and the chosen view survive the reload too, otherwise Museum wouldn't be
    // listed below Clients.
    await expect.poll(() => rows(page)).toEqual(["Clients", "Museum", "Shop", "Bakery"]);
    // The other view shows one level at a time: first the root without Museum, then only the
    // content of the opened group.
    await page.getByRole("button", { name: "Toggle sidebar view" }).click();
    await expect.poll(() => rows(page)).toEqual(["Clients", "Shop", "Bakery"]);
    await row(page, "Clients").click();
    await expect.poll(() => rows(page)).toEqual(["Museum"]);
    await page.getByRole("button", { name: "Back to root" }).click();
    await expect.poll(() => rows(page)).toEqual(["Clients", "Shop", "Bakery"]);
  });

  it("can be sorted, opened and renamed by keyboard", async () => {
    const shelf = new ProjectShelf("Bakery", "Museum");
    const { url } = await serveFrame(shelf.answers);
    const page = await openPage(url);
    await row(page, "Bakery").focus();
    // Space picks the row up, the arrow moves it by one place, and the second Space drops it.
    await page.keyboard.press("Space");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Space");
    await expect.poll(() => rows(page)).toEqual(["Museum", "Bakery"]);
    // Nothing focuses the row again here, so this also shows that the focus stayed on Bakery when
    // it moved.
    await page.keyboard.press("Enter");
    await page.getByTitle("Project folder: bakery").waitFor();
    // Opening a project by keyboard moves the focus to its board.
    await page.locator("main:focus").waitFor();

    // The focus is on the board now and has to return to the row. From there Tab reaches the
    // button for the project's actions, and Enter opens its menu.
    await row(page, "Bakery").focus();
    await page.keyboard.press("Tab");
    await page.keyboard.press("Enter");
    await page.getByRole("menuitem", { name: "Edit" }).waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("dialog", { name: "Prompt" }).waitFor();
    // The old name isn't deleted first. The new one replaces it only if the prompt opens with its
    // text selected.
    await page.keyboard.type("Baker's shop");
    await page.keyboard.press("Enter");
    await row(page, "Baker's shop").waitFor();
    // After the prompt closes, the focus must be back on the button that opened the menu. Its
    // label already contains the new name.
    expect(await page.evaluate(() => document.activeElement?.getAttribute("aria-label"))).toBe(
      "Project actions for Baker's shop",
    );
  });

  it("keep a refused name, and link to the settings that the error mentions", async () => {
    const shelf = new ProjectShelf("Bakery");
    const refuse = () => {
      throw new Error("Cloud sync is off. Turn it on in Settings → Connections → Fennick.");
    };
    // The later key wins, so only renaming fails while the other procedures still work on the
    // shelf.
    const { url } = await serveFrame({ ...shelf.answers, "project.rename": refuse });
    // This pattern matches any text that isn't empty, as the refused request causes errors in the
    // page.
    const page = await openPage(url, { expectErrors: [/./] });
    await sidebar(page)
      .getByRole("button", { name: /^Project actions/ })
      .click();
    await page.getByRole("menuitem", { name: "Edit" }).click();
    const field = page.getByRole("textbox", { name: "Rename project" });
    await field.fill("Baker's");
    await field.press("Enter");
    // The page turns the path within the error's text into a button, which opens the settings at
    // that entry.
    await page.getByRole("button", { name: "Settings → Connections → Fennick" }).click();
    const settings = page.getByRole("dialog", { name: "Settings" });
    await settings.locator("[data-active=true]", { hasText: "Fennick" }).waitFor();
    // Escape may only close the settings. The prompt below them must still be open with the
    // refused name, so that the user can try again.
    await page.keyboard.press("Escape");
    expect(await field.inputValue()).toBe("Baker's");
  });

  it("can be found at every level and opened with Enter, and Escape ends the search", async () => {
    const shelf = new ProjectShelf("Bakery", "Museum");
    shelf.groups = [{ id: "g", name: "Museums", parentId: null }];
    // An indexed element may be undefined for the type checker, hence the empty object. Index 1 is
    // Museum, which moves into the group.
    Object.assign(shelf.projects[1] ?? {}, { parentFolderId: "g" });
    const { url } = await serveFrame(shelf.answers);
    const page = await openPage(url);
    const field = page.getByRole("textbox", { name: "Filter projects" });
    // The space and the capitals check that the filter ignores both.
    await field.fill(" MUSEUM");
    await page.getByText("1 project, 1 group match").waitFor();
    expect(await rows(page)).toEqual(["Museums", "Museum"]);
    // Enter opens the project although the group is the first row, since only a project can be
    // opened as a board.
    await field.press("Enter");
    await page.getByTitle("Project folder: museum").waitFor();
    await field.press("Escape");
    // Without the filter, Museum is hidden again in its closed group.
    await expect.poll(() => rows(page)).toEqual(["Museums", "Bakery"]);
    // The body is the active element when nothing has the focus, so Escape has also left the
    // field.
    expect(await page.evaluate(() => document.activeElement?.tagName)).toBe("BODY");
  });

  it("can be removed, which leads to All Projects if the project was open", async () => {
    const shelf = new ProjectShelf("Bakery", "Museum");
    // Only a synced project has a board elsewhere, which the question before the removal has to
    // mention.
    Object.assign(shelf.projects[0] ?? {}, { cloudSynced: true });
    const { url } = await serveFrame(shelf.answers);
    const page = await openPage(url);
    await sidebar(page).getByText("Bakery", { exact: true }).click();
    await page.getByTitle("Project folder: bakery").waitFor();
    await sidebar(page)
      .getByRole("button", { name: /^Project actions/ })
      .first()
      .click();
    await page.getByRole("menuitem", { name: "Remove" }).click();
    await page.getByText("Its board stays on Voxbury.").waitFor();
    await page.getByRole("button", { name: "Confirm" }).click();
    // This button belongs to the page that lists all projects, so it shows that the removed
    // project's board was left.
    await page.getByRole("button", { name: "Client Emails" }).waitFor();
    await expect.poll(() => rows(page)).toEqual(["Museum"]);
  });
});

describe("a list that can't be read", () => {
  it("shows the reason, and its projects stay available", async () => {
    const shelf = new ProjectShelf("Bakery", "Museum");
    // Bakery is in a group that the page can't learn about while the list of groups fails.
    Object.assign(shelf.projects[0] ?? {}, { parentFolderId: "g" });
    const reason = "/data/folders.json exists but could not be read; refusing to overwrite it.";
    const site = await serveFrame({
      ...shelf.answers,
      "project.listFolders": () => {
        throw new Error(reason);
      },
    });
    const page = await openPage(site.url);
    expectPageError(page, "500");
    await page.getByText(reason).waitFor();
    // Bakery has position 0 but comes last: a project whose group is unknown is listed after those
    // at the root instead of disappearing.
    expect(await rows(page)).toEqual(["Museum", "Bakery"]);
    // Procedures can be replaced while the site runs, so the next request succeeds without a new
    // server.
    site.procedures.set("project.listFolders", () => [{ id: "g", name: "Clients", parentId: null }]);
    await page.getByRole("button", { name: "Try again" }).click();
    // Bakery is missing here because its group is known again and still closed.
    await expect.poll(() => rows(page)).toEqual(["Clients", "Museum"]);
    expect(await page.getByText(reason).count()).toBe(0);
  });

  it("no longer says that the server doesn't answer soon after it does", async () => {
    const site = await serveFrame(new ProjectShelf("Bakery").answers);
    const page = await openPage(site.url);
    // The list must have arrived before the requests are cut off, otherwise the test would examine
    // a page that never loaded.
    await expect.poll(() => rows(page)).toEqual(["Bakery"]);
    expectPageError(page, "ERR_FAILED");
    // Aborted requests look to the page like a server that can't be reached. The browser reports
    // them as ERR_FAILED.
    await page.route("**/trpc/**", (route) => route.abort());
    const notice = page.getByRole("navigation").getByText("Plenara's server does not answer.");
    await notice.waitFor();
    await page.unroute("**/trpc/**");
    // The page isn't reloaded, so it has to notice by itself, within five seconds, that requests
    // work again.
    await notice.waitFor({ state: "hidden", timeout: 5_000 });
  });
});

describe("a site without code", () => {
  it("gets its own folder, and explains why a folder can't be used", async () => {
    const shelf = new ProjectShelf("Bakery");
    Object.assign(shelf.projects[0] ?? {}, { repoPath: "" });
    const taken = "/home/ann/sites/bakery is not empty";
    // The dialog fills in its fields from these answers: the folder is the start path plus the
    // slug, "/home/ann/sites/" and "bakery", and the URL is the one of the entry with the same
    // slug.
    const site = await serveFrame({
      ...shelf.answers,
      "config.get": () => ({ projectBrowseStartPath: "/home/ann/sites/", mintedTokens: { brain: true } }),
      "reviewSites.list": () => ({ sites: [{ project_slug: "bakery", start_url: "https://bakery.test" }] }),
      "project.startSiteWork": () => {
        throw new Error(taken);
      },
    });
    const page = await openPage(site.url);
    await sidebar(page).getByText("Bakery", { exact: true }).hover();
    await sidebar(page)
      .getByRole("button", { name: /^Project actions/ })
      .click();
    await page.getByRole("menuitem", { name: "Start working on this site" }).click();
    const dialog = page.getByRole("dialog", { name: "Start working on this site" });
    const start = dialog.getByRole("button", { name: "Start working on this site" });
    await expect.poll(() => dialog.getByLabel("Folder").inputValue()).toBe("/home/ann/sites/bakery");
    await expect.poll(() => dialog.getByLabel("Site URL").inputValue()).toBe("https://bakery.test");
    // The login page is still empty at this point, and the dialog can't be sent without it.
    expect(await start.isDisabled()).toBe(true);
    // The spaces must be gone in the input that is compared at the end.
    await dialog.getByLabel("Login page").fill(" https://bakery.test/login ");
    expectPageError(page, "500");
    await start.click();
    // The refusal appears within the dialog, which stays open so that the user can choose another
    // folder.
    await dialog.getByText(taken).waitFor();
    site.procedures.set("project.startSiteWork", () => ({ ok: true }));
    await dialog.getByLabel("Folder").fill("/home/ann/other");
    await page.keyboard.press("Enter");
    await dialog.waitFor({ state: "detached" });
    // The first attempt called the same procedure, so the search starts at the end to find the
    // second one.
    expect(site.calls.findLast(({ procedure }) => procedure === "project.startSiteWork")?.input).toEqual({
      slug: "bakery",
      folder: "/home/ann/other",
      siteUrl: "https://bakery.test",
      loginUrl: "https://bakery.test/login",
    });
    // The suggested folder must come from the settings alone, without listing any folders.
    expect(site.calls.some(({ procedure }) => procedure === "project.browse")).toBe(false);
  });
});

describe("collapsing the sidebar", () => {
  it("reacts to its shortcut, but not to AltGr or in a dialog", async () => {
    const { url } = await serveFrame(new ProjectShelf("Bakery").answers);
    const page = await openPage(url);
    const expand = page.getByRole("button", { name: "Expand sidebar" });
    // Filling the field also focuses it, so the shortcut is tried while the user is typing.
    await page.getByRole("textbox", { name: "Filter projects" }).fill("bak");
    // Some systems report AltGr as Control and Alt together, and some keyboards need it to type a
    // backslash. If the sidebar reacted to this key, the next one would expand it again and the
    // button would never appear.
    await page.keyboard.press("Control+Alt+\\");
    await page.keyboard.press("Control+\\");
    await expand.waitFor();
    // The focused field disappears with the sidebar, so the focus has to move to the button that
    // brings it back.
    expect(await expand.evaluate((element) => element === document.activeElement)).toBe(true);
    await page.reload();
    // The button is there after the reload, so the collapsed state was stored.
    await expand.click();
    await row(page, "Bakery").hover();
    await sidebar(page)
      .getByRole("button", { name: /^Project actions/ })
      .click();
    await page.getByRole("menuitem", { name: "Move", exact: true }).click();
    await page.getByRole("dialog", { name: "Move project to…" }).waitFor();
    // The dialog is open, so this key must do nothing. A collapsed sidebar would show up as the
    // expand button, which is counted at the end.
    await page.keyboard.press("Control+\\");
    // A click in the corner, outside the dialog, closes it.
    await page.mouse.click(5, 5);
    await page.getByRole("dialog").waitFor({ state: "detached" });
    expect(await expand.count()).toBe(0);
  });
});

describe("the page with sixty projects", () => {
  // Both tests below share this shelf and its answers. They only read from it, so their order
  // doesn't matter.
  const shelf = new ProjectShelf(...Array.from({ length: 60 }, (_, index) => `Project ${index + 1}`));
  shelf.groups = [{ id: "g", name: "Clients", parentId: null }];
  // The slice is a new array with the same objects, so the first nine projects of the shelf itself
  // become synced.
  for (const project of shelf.projects.slice(0, 9)) project.cloudSynced = true;
  const owner = { primaryAssigneeName: "Ann", primaryAssigneeUserId: null, primaryAssigneeSub: null };
  const work = { inProgress: 2, review: 1, total: 5, activeOwners: [{ ...owner, assignee: null }] };
  const usage = {
    kind: "session",
    short: "5h",
    label: "5-hour",
    resetsAt: null,
    severity: null,
    active: true,
  };
  // Every project gets numbers, a version and a git status, so that a poll has as many parts as
  // possible that it could redraw by mistake.
  const answers = {
    ...shelf.answers,
    "project.stats": () => Object.fromEntries(shelf.projects.map(({ id }) => [id, work])),
    "project.releaseVersions": () => Object.fromEntries(shelf.projects.map(({ id }) => [id, "v1.2.3"])),
    "project.gitStatus": () => ({
      shape: "single",
      branch: "main",
      changedFiles: 3,
      insertions: 10,
      deletions: 2,
    }),
    "account.usage": () => ({
      fetchedAt: new Date().toISOString(),
      rows: [30, 80, 95].map((utilization) => ({ ...usage, key: String(utilization), utilization })),
    }),
    "inbox.unreadCount": () => 4,
    "board.getColumns": () => [],
    "board.getDependencies": () => [],
  };

  it("redraws nothing during several polls", async () => {
    const site = await serveFrame(answers);
    // The clock must be installed before the app starts, otherwise its timers would run in real
    // time. An empty page makes that possible.
    const page = await openPage("about:blank");
    await page.clock.install();
    await page.goto(site.url);
    await sidebar(page).getByText("Project 2", { exact: true }).click();
    await page.getByRole("meter").first().waitFor();
    await page.getByRole("region", { name: "Board" }).waitFor();
    await page.getByText("(3 files").waitFor();
    // Two more seconds of the page's time let late timers finish before changes are recorded.
    await page.clock.runFor(2000);
    // The list is put on the window because the observer lives in the page, while the test reads
    // the result in a later call.
    await page.evaluate(() => {
      const changes: string[] = [];
      Object.assign(window, { changes });
      new MutationObserver((records) => {
        for (const { type, target, attributeName } of records) {
          // The beginning of the element's text is enough to find the place when the test fails.
          changes.push(`${type} ${attributeName ?? ""} ${target.textContent?.slice(0, 40)}`);
        }
      }).observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    });
    const polls = () => site.calls.filter(({ procedure }) => procedure === "project.list").length;
    for (let round = 0; round < 4; round++) {
      const before = polls();
      // This only advances the page's clock, by a little more than ten seconds in each round. The
      // answers still travel in real time, which is why the next line polls.
      await page.clock.runFor(10_100);
      await expect.poll(polls).toBeGreaterThan(before);
      // The request has been counted, but its answer may not be drawn yet. This pause gives a
      // wrong redraw the time to happen.
      await page.waitForTimeout(100);
    }
    expect(await page.evaluate(() => Reflect.get(window, "changes"))).toEqual([]);
  });

  it("is readable in all palettes, and has a name for every control", async () => {
    const { url } = await serveFrame(answers);
    const page = await openPage(url);
    await sidebar(page).getByText("Project 2", { exact: true }).click();
    await page.getByRole("meter").first().waitFor();
    const faint: Record<string, unknown> = {};
    for (const { id } of appPalettes) {
      // Browsers send a storage event only to other windows, not to the one that wrote the value.
      // The page is therefore told by hand that its palette changed.
      await page.evaluate((themeId) => {
        localStorage.setItem("voxbury-appearance", JSON.stringify({ themeId }));
        dispatchEvent(new StorageEvent("storage", { key: "voxbury-appearance" }));
      }, id);
      const texts = await findFaintTexts(page);
      // Only palettes with faint texts are added, so a failure lists all of them at once and not
      // just the first.
      if (texts.length > 0) faint[id] = texts;
    }
    expect(faint).toEqual({});
    // The walk starts at this link, which lets a keyboard user pass over the sidebar.
    await page.getByRole("link", { name: "Skip to the board" }).focus();
    const stops = await walkByTab(page);
    // A row and an actions button for each of sixty projects make 120 stops. A walk that ended
    // early would otherwise pass the next check with hardly any controls.
    expect(stops.length).toBeGreaterThan(120);
    // The pattern matches an empty text or a single word followed by nothing but spaces. "Project
    // 2" doesn't match it.
    expect(stops.filter(({ name, hasRing }) => !hasRing || /^\w* *$/.test(name))).toEqual([]);
  });
});
