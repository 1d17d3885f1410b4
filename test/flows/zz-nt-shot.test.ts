/*
 * Serves the page with canned procedure answers, opens its New Task dialog and takes it through
 * several states, saving a PNG of the window at four points. The answers come in layers: general
 * ones for the board, then ones for tickets, then the test's own, and a later layer replaces an
 * earlier one by procedure name. The test compares nothing, so it fails only when a step can't be
 * completed. Its steps build on each other, because the dialog stays open from the first picture
 * to the last.
 */
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { planModePrefix } from "../../common/card-defaults.js";
import {
  expectPageError,
  openPage,
  type ProcedureAnswer,
  type RunningServer,
  releaseAgent,
  startServer,
} from "../bench/index.js";
import { frameProjects, serveFrame } from "./frame-page.js";
import { openSite, promptsOf, type Site, startsOf } from "./session-server.js";

/**
 * A locator is resolved anew at each use, so this can be called before the dialog exists.
 */
const form = (page: Page) => page.getByRole("dialog", { name: "New Task" });

/** Shows the project's board, and opens the form with its key. */
async function openForm(site: Site): Promise<{ page: Page; server: RunningServer }> {
  const server = await startServer(site.place);
  const page = await openPage(server.url);
  await showForm(page);
  return { page, server };
}

async function showForm(page: Page): Promise<void> {
  // Without `exact`, the text would also match as part of a longer name, whatever its case.
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  // A key press goes to whatever has the focus and waits for nothing, unlike a click. So the board
  // must be visible before the key is sent.
  await page.getByRole("region", { name: "Board" }).waitFor();
  await page.keyboard.press("c");
  await form(page).waitFor();
}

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
 * Spread after `boardAnswers`, so the project link is connected here although the general answer
 * says that it isn't.
 */
const ticketAnswers: Record<string, ProcedureAnswer> = {
  "project.get": () => ({ ...frameProjects[0], teamworkFlags: { enabled: true, assignees: true } }),
  "teamwork.getMe": () => ({ id: 5, name: "Ann" }),
  "teamwork.searchTickets": () => [{ id: 17, title: "Login", project: "Shop" }],
  "marrowby.projectLink": () => ({ connected: true, enabled: true, projectKey: "SHOP", projectName: "Shop" }),
  "marrowby.searchProjects": () => [{ key: "WEB", name: "Web" }],
  "marrowby.issues": () => [{ key: "SHOP-7", summary: "Login fails", status: "Open" }],
};

it("shot", async () => {
  void openSite; void promptsOf; void startsOf; void planModePrefix; void releaseAgent; void expectPageError; void describe;
  const long = "a-very-long-name-of-a-branch/that-nobody-would-type-but-people-do-anyway";
  // An override replaces the whole answer, which is why `project.get` repeats `teamworkFlags`
  // beside the new keywords. The promise of `board.enhancePrompt` never settles, so such a call
  // stays pending.
  const { url } = await serveFrame({ ...boardAnswers, ...ticketAnswers,
    "project.repoShape": () => ({ kind: "multi", repos: ["api", "web-frontend", "docs", long], branches: { api: { current: "main", branches: ["main", "dev"] } }, defaults: {} }),
    "project.get": () => ({ ...frameProjects[0], context7Keywords: ["react 19"], teamworkFlags: { enabled: true, assignees: true } }),
    "board.listAvailableMcps": () => [{ name: "plugin:context7", source: "claude-cli" }, { name: "chrome-devtools", source: "user-config" }, {name: long, source: "project"}],
    "board.listAvailableSkills": () => [{ id: "superpowers:brainstorming", name: "brainstorming", source: "plugin", plugin: "superpowers", description: "Think" }],
    "config.getBuiltinTemplates": () => [{ id: "a", name: "Quick QA Pass", prompt: "Do a QA pass", group: "Development", skills: [] }],
    "board.enhancePrompt": () => new Promise(() => {}),
  });
  const page = await openPage(url, { viewport: { width: 1440, height: 1000 }, expectErrors: [/./] });
  // Local storage belongs to the origin, so it can only be written once the page is open. The
  // reload lets code that reads it at the start see the theme, and the dialog is opened after that
  // because a reload would close it.
  await page.evaluate(() => localStorage.setItem("voxbury-appearance", JSON.stringify({ themeId: "iris-light" })));
  await page.reload();
  await showForm(page);
  await page.getByLabel("Template").selectOption("0");
  await page.getByRole("button", { name: "api", exact: true }).click();
  // A screenshot doesn't wait for the page's own updates, so a fixed pause gives them time.
  await page.waitForTimeout(500);
  await page.screenshot({ path: "/tmp/nt-l1.png" });
  await page.getByLabel("Marrowby ticket").selectOption("Create a ticket from the title");
  await page.getByPlaceholder("Search tickets...").fill("log");
  await page.getByRole("button", { name: "+ Assign primary (optional)" }).click();
  await page.waitForTimeout(800);
  await page.screenshot({ path: "/tmp/nt-l2.png" });
  await page.getByLabel("Marrowby ticket").selectOption("Pick an open ticket");
  await page.getByRole("button", { name: "Me (Ann)" }).click();
  // Halves the width from 1440 to 720 without a reload, so the choices made so far stay in the
  // form.
  await page.setViewportSize({ width: 720, height: 800 });
  await page.waitForTimeout(400);
  // The picture shows only the viewport, so the field has to be scrolled into it first.
  await page.getByLabel("Marrowby ticket", { exact: true }).scrollIntoViewIfNeeded();
  await page.screenshot({ path: "/tmp/nt-l3.png" });
  // Runs in the browser, where `DataTransfer` and `DragEvent` exist. Only the entering is
  // dispatched, with no leave or drop after it, so the last picture is taken in the middle of a
  // drag.
  await page.getByLabel("Prompt", { exact: true }).evaluate((field) => {
    const data = new DataTransfer(); data.items.add(new File(["a"], "a.png"));
    field.dispatchEvent(new DragEvent("dragenter", { bubbles: true, dataTransfer: data }));
  });
  await page.getByLabel("Title").scrollIntoViewIfNeeded();
  await page.waitForTimeout(400);
  await page.screenshot({ path: "/tmp/nt-l4.png" });
});
