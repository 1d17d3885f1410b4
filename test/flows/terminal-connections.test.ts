/*
 * Tests that a terminal survives lost connections and that connections and renderers don't pile
 * up. The page reaches the server through a relay, which can cut the line while the server and its
 * agent carry on. The first test cuts it during output and around typing, and compares what both
 * ends have received. The second walks through twenty cards and counts what is still open at the
 * end.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import { openPage, releaseAgent, startServer } from "../bench/index.js";
import { hideTmux, openSite } from "./session-server.js";
import { numbersIn, numbersUpTo, startAgent, typedTo } from "./terminal-agent.js";
import { LOST_SERVER, openBoard, panelTerminal } from "./terminal-page.js";
import { openRelay } from "./terminal-relay.js";

const CLIPBOARD = ["clipboard-read", "clipboard-write"];

describe("a terminal's connection", () => {
  it.each([
    ["in tmux", true],
    ["without tmux", false],
  ])("can be interrupted at any time, %s", async (_, hasTmux) => {
    const site = await openSite();
    if (!hasTmux) hideTmux(site.sandbox);
    // An "until" order halts the agent until its mark is released. startAgent puts one for "go" in
    // front, so the first copy happens when the test says so. "never" is not released, which keeps
    // the agent at work to the end.
    const orders = [
      "osc52: just now",
      "print: 400 at 100 number",
      "ask: Which one? | Red | Blue",
      "until: cut",
      "osc52: long ago",
      "print: 3 later",
      "until: never",
    ];
    const { server } = await startAgent(site, orders.join("\n"));
    const relay = await openRelay(server.port);
    const page = await openBoard(relay.url, { expectErrors: LOST_SERVER, permissions: CLIPBOARD });
    const copied = () => page.evaluate(() => navigator.clipboard.readText());
    const terminal = panelTerminal(page);
    // The wait has to begin before the terminal is opened, or the socket could open unnoticed.
    const socket = page.waitForEvent("websocket", (each) => each.url().endsWith("/ws/terminal"));
    await terminal.open(/Fix the login/);
    await terminal.shows("esc to interrupt");
    // The page ignores what was copied before it was connected.
    await (await socket).waitForEvent("framereceived");

    releaseAgent(site.sandbox.agentDir, "go");
    await expect.poll(copied).toBe("just now");
    // Each pair gives the milliseconds before a cut and the milliseconds until the line is back.
    // Together they make four cuts in 3.75 seconds, from an immediate return to an absence of 900.
    for (const [untilCut, away] of [
      [300, 0],
      [200, 900],
      [1_500, 50],
      [400, 400],
    ] as const) {
      await sleep(untilCut);
      relay.cut();
      await sleep(away);
      relay.restore();
    }
    // The prompt also contains the question, but not the line below its answers.
    await terminal.shows("to navigate");
    // Comparing the whole sequence finds numbers that are lost, repeated or out of order after a
    // cut.
    expect(numbersIn(await terminal.readAll())).toBe(numbersUpTo(400));

    await page.keyboard.press("1");
    await terminal.shows("The user chose: Red");
    // What the program copies during the interruption must not replace what the user has copied.
    await page.evaluate(() => navigator.clipboard.writeText("the user's"));
    relay.cut();
    releaseAgent(site.sandbox.agentDir, "cut");
    await terminal.shows("later 3\n");
    // The word is typed across the return of the line, "hel" before and "lo" after. The agent must
    // get it once and in order, behind the "1" that answered its question.
    await page.keyboard.type("hel");
    await sleep(300);
    relay.restore();
    await page.keyboard.type("lo");
    await terminal.shows("❯ hello");
    expect(typedTo(site)).toBe("1hello");
    expect(await copied()).toBe("the user's");
  });

  it("isn't duplicated after twenty cards, and neither is the renderer", async () => {
    const site = await openSite();
    const buffers = join(site.sandbox.dataDir, "buffers");
    mkdirSync(buffers, { recursive: true });
    const titles = Array.from({ length: 20 }, (_, at) => `Card ${at + 1}.`);
    const ids: string[] = [];
    const sessions = new SessionManager("site");
    for (const title of titles) {
      const id = await site.addCard({ title, columnId: "in-progress" });
      writeFileSync(join(buffers, `${id}.buf`), `${title} was here`);
      // Paused sessions with saved output give every card a terminal to show without starting
      // twenty agents. They are written before the server starts.
      await sessions.create(id, site.repo);
      await sessions.setState(id, "paused");
      ids.push(id);
    }
    const server = await startServer(site.sandbox);
    const relay = await openRelay(server.port);
    const page = await openPage("about:blank", { viewport: { width: 1300, height: 1_000 } });
    // Init scripts run before the page's own, so getContext is already wrapped when the page first
    // draws. This is why the page begins at about:blank.
    await page.addInitScript(() => {
      const contexts = new Set<WebGL2RenderingContext>();
      const getContext = HTMLCanvasElement.prototype.getContext;
      HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, ...args: unknown[]) {
        const context = Reflect.apply(getContext, this, args);
        if (context instanceof WebGL2RenderingContext) contexts.add(context);
        return context;
      };
      // A canvas returns the same context when asked again, and the set counts it once. Contexts
      // that were given up count as lost and are left out.
      const count = () => [...contexts].filter((context) => !context.isContextLost()).length;
      Object.assign(window, { countContexts: count });
    });
    await page.goto(`${relay.url}/?openCard=site/${ids[0]}`);
    const rail = page.getByRole("navigation", { name: "Tasks" });
    for (const [at, title] of titles.entries()) {
      await rail.getByText(title, { exact: true }).click();
      // The user leaves some cards before their terminal is drawn.
      if (at % 3 === 0) await page.locator(`[data-terminal-id="${ids[at]}"] .xterm-screen`).waitFor();
    }
    // The last card has index 19, for which the loop doesn't wait, so its canvas is awaited here
    // before counting.
    await page
      .locator(`[data-terminal-id="${ids.at(-1)}"] canvas`)
      .first()
      .waitFor();
    const contexts = () => page.evaluate("countContexts()");
    // Polled, because earlier terminals may need a moment to let go of their connection and
    // context.
    await expect.poll(async () => [relay.count(), await contexts()]).toEqual([1, 1]);
  });
});
