import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { apiOf, openShownBrowser, startServer } from "../bench/index.js";
import { openSite, type Site } from "./session-server.js";

const TIMES = [1, 2, 3];

const dialog = (page: Page) => page.getByRole("dialog");
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first();
const title = (page: Page) => page.getByRole("textbox", { name: "Title" });

/** Opens the page in a visible window, where tests can press the browser's own key for Back. */
async function openWindow(site: Site, mode: string) {
  const { url } = await startServer(site.sandbox);
  const before = `${url}/api/health`;
  const { page, screen } = await openShownBrowser(before);
  // If the next address is requested before the first one has loaded, it replaces the first in the history, and Back
  // would lead nowhere.
  await page.waitForURL(before);
  await page.goto(url);
  await page.evaluate((shown) => {
    localStorage.setItem("voxbury:appMode", shown);
    localStorage.setItem("focus:tourSeen", "1");
  }, mode);
  await page.reload();
  const browser = await page.context().newCDPSession(page);
  const at = async () => (await browser.send("Page.getNavigationHistory")).currentIndex;
  const first = await at();
  const back = async () => {
    // After each Back, the page adds an entry to the history again. The browser ignores the key until it knows that
    // entry.
    await expect.poll(at).toBe(first + 1);
    await screen.press("alt+Left");
  };
  return {
    page,
    api: apiOf({ url }),
    back,
    /** Checks that each press of Back closes one of the given parts, in this order. */
    async closes(...shown: Locator[]) {
      for (const part of shown) {
        await part.waitFor();
        await back();
        await part.waitFor({ state: "detached" });
      }
    },
    /** Checks that a single press of Back leaves the page while nothing is open, then returns to the page. */
    async leaves() {
      await back();
      await expect.poll(() => page.url()).toContain("/api/health");
      await screen.press("alt+Right");
      await expect.poll(() => page.url()).not.toContain("/api/health");
    },
  };
}

it("closes one thing with each press of the browser's Back, and then leaves the page", async () => {
  const site = await openSite();
  await site.addCard({ title: "Round VAT" });
  const { page, closes, leaves } = await openWindow(site, "dev");
  for (const visit of ["first", "reloaded", "come back to"]) {
    if (visit === "reloaded") await page.reload();
    await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
    for (const _ of TIMES) {
      await page.getByRole("group", { name: /^Round VAT/ }).press("Enter");
      await title(page).waitFor();
      await page.keyboard.press("Control+Shift+S");
      await closes(dialog(page), title(page));
      await page.getByRole("region", { name: "Board", exact: true }).waitFor();
      await page.keyboard.press("c");
      await title(page).fill("Write it down");
      await closes(dialog(page));
      await page.keyboard.press("Control+g");
      await closes(page.getByRole("heading", { name: "Git", exact: true }));
    }
    await button(page, "Help mode").click();
    await closes(page.getByText("Point at a highlighted area"));
    await leaves();
  }
});

it("makes Back do the same as the screen's own back button, and ask the same questions", async () => {
  const site = await openSite();
  writeFileSync(join(site.repo, "notes.txt"), "one\n");
  const { page, api, back, closes, leaves } = await openWindow(site, "focus");
  const { id: sessionId } = await api.focus.create.mutate();
  const patch = { name: "Checkout", workingProjectDir: site.repo };
  await api.focus.updateSetup.mutate({ sessionId, patch });
  await api.focus.save.mutate({ sessionId });
  await api.blueprint.create.mutate({ name: "Shop map", dir: site.repo });

  await button(page, "Open Checkout").click();
  await button(page, "notes.txt").press("Enter");
  await page.getByRole("textbox", { name: "Code editor" }).pressSequentially("typed ");
  // In the editor, Alt+Left moves the caret. Everywhere else it goes back, even on controls that use the arrow keys.
  const edge = page.getByRole("separator", { name: /resize/ }).first();
  for (const element of [button(page, "notes.txt"), edge, page.getByRole("tab", { name: /notes/ })]) {
    await element.focus();
    await back();
    await closes(dialog(page).getByText("notes.txt"));
  }
  await back();
  await button(page, "Discard").click();
  await button(page, "New session").waitFor();

  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "lab"));
  await page.reload();
  for (const _ of TIMES) {
    await page.getByRole("button", { name: /^Shop map/ }).click();
    await closes(page.getByTitle("Back to the blueprint list"));
  }

  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  await page.getByPlaceholder("Ask your coworker anything...").fill("reply: Hello.");
  await page.keyboard.press("Enter");
  const answer = page.getByPlaceholder("Reply to Claude…");
  await answer.fill("And then");
  await closes(answer);
  await page
    .getByRole("button", { name: /^reply: Hello\./ })
    .first()
    .click();
  expect(await answer.inputValue()).toBe("And then");
  await closes(answer);
  await leaves();
});
