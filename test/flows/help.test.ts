/*
 * Drives the help mode of the web interface through a browser page, then the dialog of first steps
 * that a fresh sandbox shows. The first two tests switch help mode on, wait for the outlines
 * around the explained parts, and leave it with Escape, once in a served frame and once beside a
 * running agent. The last two start a server on an empty sandbox and follow the first steps or put
 * them off. Each test opens its own page and server, but inside a test the order of key presses
 * matters, because the focus decides who receives them.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { makeRepo, openPage, openSandbox, startServer } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";
import { openSite } from "./session-server.js";
import { startAgent, typedTo } from "./terminal-agent.js";
import { openBoard, terminalText } from "./terminal-page.js";

const dialog = (page: Page, name: string) => page.getByRole("dialog", { name, exact: true });
/**
 * Help mode gives each explained part a button with this name, so waiting for one to appear or
 * detach tells whether the mode is on.
 */
const outline = (page: Page, name: string) =>
  page.getByRole("button", { name: `Help: ${name}`, exact: true });

it("explains the outlined parts by mouse and by keyboard, and links to the manual", async () => {
  const { url } = await serveFrame();
  const page = await openPage(url);
  await page.getByRole("heading", { name: "All Projects" }).waitFor();
  // A question mark in a text field is plain text and must not start help mode.
  await page.getByPlaceholder("Search title, card id").fill("?");
  expect(await page.getByText("Esc to leave.").count()).toBe(0);
  // Takes the focus out of the search field, so that the same key now starts the mode. The end of
  // the test expects the focus back on this button.
  await page.getByRole("button", { name: "Help mode" }).focus();
  await page.keyboard.press("?");
  await outline(page, "Show fewer cards").waitFor();

  await outline(page, "Find a card").hover();
  const text = page.getByRole("region", { name: "Find a card" });
  await text.getByText("Type a part of its title").waitFor();
  // The first Escape closes only the open text, the second leaves the mode. The wait between them
  // keeps the two effects apart.
  await page.keyboard.press("Escape");
  await text.waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await outline(page, "Find a card").waitFor({ state: "detached" });

  await page.keyboard.press("?");
  await outline(page, "Show fewer cards").waitFor();
  const filters = page.getByRole("region", { name: "Show fewer cards" });
  // Tab first reaches the texts about the screen itself and the sidebar, and the button in each of them.
  for (let presses = 0; (await filters.count()) === 0 && presses < 9; presses++) {
    // Focus alone opens a text, so the loop stops once the wanted one is there. After nine presses
    // it gives up, and the count below fails instead of the loop running forever.
    await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Tab");
  // The text stays open when the focus moves into it.
  await page.waitForTimeout(400);
  expect(await filters.count()).toBe(1);
  await page.keyboard.press("Enter");
  const manual = dialog(page, "Documentation");
  await manual.getByRole("heading", { name: "Show fewer cards" }).waitFor();
  await manual.getByRole("button", { name: "Sidebar", exact: true }).click();
  await manual.getByRole("link", { name: "The first guide" }).click();
  await manual.getByRole("heading", { name: "Start a project and finish a first task" }).waitFor();
  // A link inside the manual must change only the manual, not the fragment of the app's address.
  expect(new URL(page.url()).hash).toBe("");
  // Inside the manual the key must not start help mode, so a single Escape is enough to close the
  // dialog.
  await page.keyboard.press("?");
  await page.keyboard.press("Escape");
  await manual.waitFor({ state: "detached" });
  expect(await page.getByText("Esc to leave.").count()).toBe(0);
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute("aria-label")))
    .toBe("Help mode");
});

it("doesn't interrupt the agent in a terminal", async () => {
  const site = await openSite();
  // This order is never released here, so the agent's turn stays open for the whole test.
  const { server, id } = await startAgent(site, "until: never");
  const page = await openBoard(server.url, { viewport: { width: 1300, height: 900 } });
  await page.keyboard.press("?");
  for (const name of ["The board", "Start a task", "What the words on a card mean", "More on the board"])
    await outline(page, name).waitFor();
  await page.keyboard.press("Escape");
  await page.goto(`${server.url}/?openCard=site/${id}`);
  const view = page.getByRole("region", { name: "Terminal", exact: true });
  const text = terminalText(view);
  // The agent must be busy before Escape is pressed, or an interruption could not show.
  await expect.poll(text, { timeout: 30_000 }).toContain("esc to interrupt");
  await page.getByRole("button", { name: "Help mode" }).click();
  await page.getByText("Esc to leave.").waitFor();
  await outline(page, "Watch Claude work").waitFor();
  await outline(page, "Review and complete").waitFor();
  // With the focus in the terminal, both the agent and help mode could take the Escape. Only help
  // mode may.
  await view.locator("textarea").focus();
  await page.keyboard.press("Escape");
  await page.getByText("Esc to leave.").waitFor({ state: "detached" });
  await page.keyboard.type("a?");
  await expect.poll(text).toContain("❯ a?");
  // The exact comparison allows nothing besides the two typed characters.
  expect(typedTo(site)).toBe("a?");
});

it("guides a new user to their first project", async () => {
  const sandbox = openSandbox();
  await makeRepo({ sandbox, at: join(sandbox.home, "shop"), files: { "CLAUDE.md": "Be brief." } });
  const { url } = await startServer(sandbox);
  const page = await openPage(url);
  const settings = dialog(page, "Settings");
  const press = (name: string) => settings.getByRole("button", { name, exact: true }).click();
  await settings.getByText("0 of 4 set up.").waitFor();
  // Escape closes the dialog only for now: it is back after the reload, unlike after "Do later" in
  // the next test.
  await page.keyboard.press("Escape");
  await settings.waitFor({ state: "detached" });
  await page.reload();

  for (const [step, setting] of [
    ["Connect Teamwork", "Browse Teamwork Projects"],
    ["Set the Claude base directory", "Claude base directory (global default)"],
  ]) {
    await press(`Configure: ${step}`);
    // Both rows have two entries, so the fallback only satisfies the type checker.
    await settings.getByText(setting ?? "").waitFor();
    await press("Back");
  }
  await press("Configure: Add a project");
  await press("+ Add project");
  const wizard = dialog(page, "Add a project");
  await wizard.getByRole("radio", { name: "A folder I already have" }).check();
  for (const name of ["shop", "Select", "Next", 'Create "shop"', "Next", "Finish"]) {
    await wizard.getByRole("button", { name, exact: true }).click();
  }
  await press("Back");
  // Only the added project counts. The two settings that were opened and left unchanged do not.
  await settings.getByText("1 of 4 set up.").waitFor();
});

it('never shows the first steps again after "Do later"', async () => {
  const sandbox = openSandbox();
  const first = await startServer(sandbox);
  const page = await openPage(first.url);
  const later = dialog(page, "Settings").getByRole("button", { name: "Do later" });
  const configFile = join(sandbox.dataDir, "config.json");
  // Kept so that the file can be restored after the refused save.
  const config = readFileSync(configFile, "utf8");
  await later.waitFor();
  writeFileSync(configFile, "{ damaged");
  // The choice cannot be stored in a damaged file, so the dialog must stay open and say why.
  await later.click();
  await dialog(page, "Settings").getByText("refusing to overwrite it.").waitFor();
  writeFileSync(configFile, config);
  await later.click();
  await dialog(page, "Settings").waitFor({ state: "detached" });
  await page.close();
  await first.stop();

  const { url } = await startServer(sandbox);
  const again = await openPage(url);
  // The click fails if a dialog covers the button.
  await again.getByRole("button", { name: "Add your first project" }).click();
  await dialog(again, "Add a project").waitFor();
  // The count does not wait, but the click above has already shown that no dialog was in the way.
  expect(await dialog(again, "Settings").count()).toBe(0);
});
