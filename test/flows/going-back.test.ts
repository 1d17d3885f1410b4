/*
 * Checks that leaving a detail brings the user back to the list row that opened it, in view and
 * with the focus. A table says for each list how to show it, which row to open and which button
 * leads back. One test walks through that table on a single page, so each list is shown from
 * wherever the previous one ended. The other test covers a row that no longer exists on return.
 * Both use a team with lists longer than the 800-pixel window, because a lost scroll position
 * wouldn't show in a short list.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { fillTeam, openPage, openSandbox, openTeamCloud, runProgram, startServer } from "../bench/index.js";

/**
 * A string has to match the whole accessible name, while a regular expression may match a part of
 * it. Several matches are fine, since the first one is taken.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: typeof name === "string" }).first();
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);

/** Opens a team whose lists are all longer than the window. */
async function openTeam() {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const data = fillTeam(cloud);
  for (const index of numbers(40))
    cloud.brains.brains.push({ slug: `client-${index}`, name: `Client ${index}`, projects: [] });
  cloud.handle("GET /api/memory/projects", () => ({
    json: {
      projects: numbers(60).map((index) => ({
        ...{ kind: "project", slug: `p${index}`, name: `Project ${index}`, active: 1, pinned: 0 },
        client_brain_slug: null,
      })),
    },
  }));
  const site = { id: "s1", name: "Acme", target_host: "acme.test", project_slug: "shop" };
  cloud.reviews.sites?.push(site);
  // Month 5 is June in `Date.UTC`. Request 0 is from midnight on 1 June 2026 and each further one
  // is a minute older, so request 120 is from 22:00 on 31 May.
  for (const index of numbers(150)) {
    const created_at = new Date(Date.UTC(2026, 5, 1) - index * 60_000).toISOString();
    const page_url = "https://acme.test/";
    const location = { project_slug: "shop", design_card_id: "site:s1", page_url, created_at };
    cloud.reviews.write({ ...location, body: `Request ${index}.` });
  }
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  // The cloud has to be in the settings before the server starts below.
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  const { url } = await startServer(sandbox);
  const page = await openPage(url, { viewport: { width: 1280, height: 800 } });
  return { page, data, cloud };
}

async function showBrain(page: Page, tab: string): Promise<void> {
  await page.keyboard.press("Control+Shift+S");
  await page
    .getByRole("navigation", { name: "Settings sections" })
    .getByRole("button", { name: "Brain", exact: true })
    .click();
  await button(page, tab).click();
}

/** Whether the user can see the element without scrolling. */
const isInSight = (locator: Locator) =>
  locator.evaluate((element) => {
    // Looks at what the window shows at the element's center. For a center at y = 910 in a window
    // of 800 pixels, `elementFromPoint` returns null and `contains(null)` is false. An element
    // that something else covers also counts as out of sight.
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });

/**
 * Returns the text of the focused element, or words that tell in a failed test what went wrong.
 * The count comes first because `evaluate` would wait for an element if nothing had the focus.
 */
async function focused(page: Page): Promise<string | null> {
  const element = page.locator(":focus");
  if ((await element.count()) === 0) return "nothing";
  return (await isInSight(element)) ? element.textContent() : "out of sight";
}

interface LongList {
  /**
   * Has to work from the state in which the previous entry of `LISTS` left the page.
   */
  show: (page: Page) => Promise<void>;
  /** The button of a row far down, which opens a detail. */
  row: (page: Page) => Locator;
  /**
   * The button that leads from the detail back to the list. It is at the top of the detail, unless `top` names the text
   * that is.
   */
  back: string;
  top?: string;
}

const LISTS: Record<string, LongList> = {
  "the brain log": {
    show: (page) => showBrain(page, "Brain log"),
    row: (page) => button(page, /\(39\)$/),
    back: "Back",
  },
  "its activity": {
    show: (page) => button(page, "Activity").click(),
    row: (page) => page.getByRole("listitem").nth(25).getByRole("button", { name: "See the entry" }),
    back: "Back",
  },
  "client brains": {
    show: (page) => button(page, "Client brains").click(),
    // `nth` counts from 0, so this is the 31st button.
    row: (page) => page.getByRole("button", { name: "Set up loading" }).nth(30),
    back: "Cancel",
    top: "Pick a client brain that exists",
  },
  "projects in the brain": {
    show: (page) => button(page, "Projects").click(),
    row: (page) => page.getByRole("cell").getByRole("button", { name: "Project 45", exact: true }),
    back: "Close",
  },
  "clients' requests": {
    // The mode is read from the local storage after a reload. It stays set, so an entry added
    // after this one would start in this mode too.
    async show(page) {
      await page.keyboard.press("Escape");
      await page.evaluate(() => localStorage.setItem("voxbury:appMode", "sites"));
      await page.reload();
      await button(page, /^Reviews/).click();
      await button(page, "Show more (50)").click();
    },
    row: (page) => button(page, /Request 120\./),
    back: "Reviews",
  },
};

it("returns to the opened row, which is in view and has the focus", async () => {
  const { page } = await openTeam();
  for (const [name, { show, row, back, top }] of Object.entries(LISTS)) {
    await show(page);
    // Opens the row once with the mouse and once with the keyboard. The second round doesn't call
    // `show` again: it starts from the list as the first return left it.
    for (const open of [() => row(page).click(), () => row(page).press("Enter")]) {
      // Read before opening, to compare it with the focused text after the return.
      const text = await row(page).textContent();
      await open();
      const leave = page.getByRole("button", { name: back, exact: true }).last();
      await leave.waitFor();
      // The row was far down, so a detail that kept the list's scroll position would open with its
      // top out of sight.
      await expect
        .poll(() => isInSight(top ? page.getByText(top).last() : leave), {
          message: `the top of what ${name} opened`,
        })
        .toBe(true);
      await leave.click();
      await expect.poll(() => focused(page), { message: name }).toBe(text);
    }
  }
});

it("moves the focus to the next row if the opened one was removed, and shows the top of the next page", async () => {
  const { page } = await openTeam();
  await showBrain(page, "Brain log");
  await button(page, /\(39\)$/).click();
  await button(page, "Remove").click();
  await page.getByRole("dialog").last().getByRole("button", { name: "Remove", exact: true }).click();
  await page.getByText("Removed. Copies of it are blocked.").waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).last().click();
  // Entry 39 is gone, so the focus belongs on the one after it, 40.
  await expect.poll(() => focused(page)).toMatch(/\(40\)$/);

  // The search field is above the list, so it is in sight only if the new page starts at its top.
  await button(page, "Next").click();
  await expect.poll(() => isInSight(page.getByLabel("Search the brain"))).toBe(true);
});
