/*
 * Checks the Cowork screen around the chats: the composer, the list of work, its menus and its
 * side panels. Some tests use `serveFrame`, where functions of the test answer the page's calls,
 * so that an answer can be delayed, refused or counted. The others start the real server on a
 * sandbox, which has to be filled before the start if items are needed. Both kinds open the page
 * through `openCowork`, which returns once the list is there.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { fillCowork, openPage, openSandbox, type PageOptions, startServer } from "../bench/index.js";
import { recordRedraws } from "./drawn-changes.js";
import { serveFrame } from "./frame-page.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const composer = (page: Page) => page.getByPlaceholder("Ask your coworker");
const rail = (page: Page, name = "Recent work") => page.getByRole("complementary", { name });
/**
 * Names the focused element by its label, or by its text if it has none. When nothing has the
 * focus, the browser reports the body, so the result is the text of the whole page.
 */
const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent,
  );

async function openCowork(url: string, options?: PageOptions): Promise<Page> {
  const page = await openPage(url, options);
  // The page starts with the screen that was used last.
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  await rail(page).waitFor();
  return page;
}

const at = "2026-11-30T10:00:00.000Z";
/**
 * `more` is spread last, so it can replace the defaults, such as the type and status of a chat.
 */
const item = (id: string, title: string, more: object = {}) => ({
  ...{ id, title, type: "research", status: "ready", input: null, createdAt: at, updatedAt: at },
  ...more,
});

/** A response that the test sends later, by calling `resolve` or `reject`. */
function held() {
  let resolve: (answer: object) => void = () => {};
  let reject: (error: Error) => void = () => {};
  // A promise runs its function at once, so both variables hold the real functions before `held`
  // returns. The empty ones above only give them a value until then.
  const promise = new Promise<object>((...settle) => {
    [resolve, reject] = settle;
  });
  return { promise, resolve, reject };
}

it("lets the user type and go elsewhere while a chat starts, and restores a text that couldn't be sent", async () => {
  const items = [item("old", "Rivals of the bakery")];
  const { url, procedures, calls } = await serveFrame({
    "coworker.listItems": () => items,
    "coworker.listProjects": () => [],
    "coworker.linkedCardStatus": () => ({ c1: { columnId: "in-progress", sessionState: "running" } }),
    "capabilities.catalog": () => ({ groups: [], available: false }),
  });
  let start = held();
  // Reads `start` at the time of the call, so assigning a new `held()` decides the answer to the
  // next request. This has to happen before Enter is pressed.
  procedures.set("coworker.continueWithClaude", () => start.promise);
  const page = await openCowork(url);
  const field = composer(page);
  await field.fill("Draft a plan");
  await field.press("Enter");
  // The field is emptied before the server has answered, so the next text can be typed right away.
  expect(await field.inputValue()).toBe("");
  await field.pressSequentially("And a budget");
  await button(page, /^Rivals of the bakery/).click();
  const other = page.getByRole("heading", { name: "Rivals of the bakery" });
  await other.waitFor();

  const links = { boardProjectSlug: "cowork", boardCardId: "c1" };
  // `coworker.listItems` returns this same array, so the new chat is in the list by the time its
  // start is answered.
  items.unshift(item("new", "Draft a plan", { type: "chat", status: "handed-off", links }));
  start.resolve({ slug: "cowork", cardId: "c1", itemId: "new" });
  await rail(page)
    .getByRole("button", { name: /^Draft a plan/ })
    .waitFor();
  // The chat that has just started doesn't pull the user away from the item they opened meanwhile.
  expect(await other.isVisible()).toBe(true);
  await button(page, "Back").click();
  expect(await field.inputValue()).toBe("And a budget");

  start = held();
  await field.press("Enter");
  // Typed while "And a budget" is still on its way, so the failure below has two texts to keep.
  await field.fill("More of it");
  // While the user composes a character with an input method, Enter only confirms it.
  await field.dispatchEvent("keydown", { key: "Enter", isComposing: true, bubbles: true });
  start.reject(new Error("The disk is full."));
  await page.getByText("The disk is full.").waitFor();
  // The text that failed comes back in front of the newer one, separated by an empty line.
  expect(await field.inputValue()).toBe("And a budget\n\nMore of it");
  // One call for each of the two texts that were sent. The Enter during composition made none.
  expect(calls.filter(({ procedure }) => procedure === "coworker.continueWithClaude")).toHaveLength(2);

  // The suggestion replaces the whole draft, so it has to go in as an edit that the browser can
  // undo.
  await button(page, "Write an ad").click();
  expect(await field.inputValue()).toBe("Write an ad for ");
  await page.keyboard.press("Control+z");
  expect(await field.inputValue()).toBe("And a budget\n\nMore of it");
  // An unsent draft outlives a reload.
  await page.reload();
  expect(await field.inputValue()).toBe("And a budget\n\nMore of it");
  // The user reloads the page before the chat has started.
  start = held();
  await field.press("Enter");
  await page.reload();
  // The start was never answered, so the page can't know that the text arrived, and offers it
  // again.
  await expect.poll(() => field.inputValue()).toBe("And a budget\n\nMore of it");
});

it("shows the status of hundreds of items, and finds them by title, result and project", async () => {
  const sandbox = openSandbox();
  // Written before the server starts. The returned data serves below to work out what the page
  // should show.
  const { items, projects } = fillCowork(sandbox.dataDir);
  const { url } = await startServer(sandbox);
  const page = await openCowork(url);
  await button(page, "All 500").click();
  const marks = rail(page).locator("li span[title]");
  await expect.poll(() => marks.count(), { timeout: 30_000 }).toBe(500);
  // Comparing sets leaves out order and number: each of the five marks has to occur at least once,
  // and no others may.
  await expect
    .poll(
      async () => new Set(await marks.evaluateAll((all) => all.map((mark) => mark.getAttribute("title")))),
      {
        timeout: 30_000,
      },
    )
    .toEqual(new Set(["Working…", "Needs you", "Stalled", "Done", "Failed"]));

  const search = page.getByPlaceholder("Search titles and content…");
  // Both words have to lead to the same item, which is listed with the passage of its result that
  // matches.
  await search.fill("needle303 BUDGET");
  await rail(page).getByText("The result speaks of needle303").waitFor();
  await search.fill("");

  const [project] = projects;
  // Counted from the data, so the expected numbers follow `fillCowork` if it changes.
  const own = items.filter(({ projectId }) => projectId === project?.id).length;
  await button(page, /^All work/).click();
  await page.getByRole("menuitem", { name: project?.name, exact: true }).click();
  await button(page, `All ${own}`).waitFor();
  await button(page, "Project options").click();
  await page.getByRole("menuitem", { name: "Remove project" }).click();
  await button(page, "Archive chats").click();
  await page.getByText("Project removed, its chats archived").waitFor();
  await rail(page).getByText("No items in this project.").waitFor();
  await button(page, "Archived").click();
  await page.getByPlaceholder("Search archived").fill("Frühjahr");
  await page.getByText(`${own} archived items`).waitFor();
  await rail(page).getByRole("region", { name: "Projects" }).getByRole("button", { name: "Restore" }).click();
  await page.getByText(`Restored "${project?.name}"`).waitFor();
  await button(page, "Clear search").click();
  // Restoring the project brought its chats back too, so the count is the same as before the
  // removal.
  await button(page, `All ${own}`).waitFor();
});

it("redraws nothing while nothing changes, with 500 items", async () => {
  const { items, projects } = fillCowork(openSandbox().dataDir);
  // Every poll gets the same content in a new response, so the page has to notice that nothing in
  // it has changed.
  const { url, calls } = await serveFrame({
    "coworker.listItems": () => items,
    "coworker.listProjects": () => projects,
    "coworker.linkedCardStatus": () => ({ [items[0]?.id ?? ""]: { columnId: "review" } }),
    "coworker.requestStatus": () => ({}),
    "capabilities.catalog": () => ({ groups: [], available: false }),
  });
  const page = await openCowork(url);
  await button(page, "All 500").click();
  const polls = () => calls.filter(({ procedure }) => procedure === "coworker.listItems").length;
  // The recording lasts until the page has asked for the list at least once more. Without that, an
  // empty record would prove nothing.
  const drawn = await recordRedraws(page, () => {
    const before = polls();
    return expect.poll(polls).toBeGreaterThan(before);
  });
  expect(drawn).toEqual([]);
});

it("can be used by keyboard alone in a narrow window, where Escape closes one layer at a time", async () => {
  const sandbox = openSandbox();
  fillCowork(sandbox.dataDir, { items: 3, linked: 0, plans: 0, projects: 2 });
  const { url } = await startServer(sandbox);
  // As large as a window of 1280 × 800 pixels at 200 % zoom.
  const page = await openCowork(url, { viewport: { width: 640, height: 400 }, deviceScaleFactor: 2 });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await button(page, "Expand Recent work").focus();
  await press("Enter");
  // The button that opened the list gives way to its counterpart, which has to take over the
  // focus.
  expect(await focused(page)).toBe("Collapse Recent work");
  await button(page, /^All/).last().focus();
  await press("Enter");

  const menu = button(page, "Actions for 2025 budget");
  await menu.focus();
  // Enter opens the menu on its first entry, and two steps down lead to the third, "Move to
  // project". ArrowRight opens its submenu, and ArrowLeft returns from there to the same entry.
  await press("Enter", "ArrowDown", "ArrowDown", "ArrowRight", "ArrowDown", "ArrowLeft");
  expect(await focused(page)).toBe("Move to project");
  // One Escape is for the submenu and one for the menu. The focus then returns to the button that
  // opened them.
  await press("ArrowRight", "Escape", "Escape");
  expect(await focused(page)).toBe("Actions for 2025 budget");
  await press("Enter", "ArrowDown", "ArrowDown", "ArrowRight", "ArrowDown", "Enter");
  await rail(page).getByRole("region", { name: "Bakery" }).getByText("2025 budget").waitFor();

  await menu.focus();
  // The second entry renames. What is typed has to replace the old title entirely, because the
  // button below is looked up by its exact name.
  await press("Enter", "ArrowDown", "Enter");
  await page.getByRole("textbox", { name: "Rename this item" }).waitFor();
  await page.keyboard.type("2026 budget");
  await press("Enter");
  // The button's name contains the title, so the earlier locator no longer finds it.
  const renamed = button(page, "Actions for 2026 budget");
  await renamed.focus();
  // The second Enter chooses the first entry, which pins the item.
  await press("Enter", "Enter");
  await rail(page).getByRole("region", { name: "Pinned" }).getByText("2026 budget").waitFor();
  await renamed.focus();
  // Goes to the last entry and one up. That entry takes the item out of the list.
  await press("Enter", "End", "ArrowUp", "Enter");
  await renamed.waitFor({ state: "detached" });
  await expect.poll(() => focused(page)).not.toBe("");

  // The list covers the main area. Escape closes only the list.
  await press("Escape");
  await button(page, "Expand Recent work").waitFor();
  await composer(page).waitFor();
  // Closing the list in the narrow window doesn't keep it closed once there is room for it.
  await page.setViewportSize({ width: 1280, height: 800 });
  await button(page, "Collapse Recent work").waitFor();
});

it("shows no errors without a team cloud", async () => {
  const sandbox = openSandbox();
  const { url } = await startServer(sandbox);
  const page = await openCowork(url);
  await rail(page).getByText("No work yet.").waitFor();
  await rail(page, "Resources").getByText("No resources yet.").waitFor();
  await button(page, "Marketing").focus();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog", { name: "Marketing" }).waitFor();
  await page.keyboard.press("Escape");
  // Closing the dialog returns the focus to the button that opened it.
  await expect.poll(() => focused(page)).toBe("Marketing");
  expect(await page.getByRole("alert").count()).toBe(0);
  // Nothing was announced to screen readers either.
  expect(await page.locator("[aria-live=polite]").last().textContent()).toBe("");
});

it("works in several windows while the team cloud doesn't respond", async () => {
  // The promise never settles, so these requests stay open for as long as the page does.
  const silent = () => new Promise<never>(() => {});
  const { url } = await serveFrame({
    "coworker.listItems": () => [item("a", "Rivals of the bakery")],
    "coworker.listProjects": () => [],
    "capabilities.catalog": silent,
    "capabilities.features": silent,
    "memory.pending": silent,
    "project.cloudWhoami": silent,
    "review.inbox": silent,
  });
  const first = await openCowork(url);
  // These are more windows than the six connections that a browser opens to one address.
  for (let count = 0; count < 6; count++) {
    const page = await openPage(url, { beside: first });
    // Together with the first, there are seven windows. If each kept a connection busy with an
    // unanswered request, the last one couldn't load its list.
    await button(page, /^Rivals of the bakery/).waitFor({ timeout: 30_000 });
  }
});
