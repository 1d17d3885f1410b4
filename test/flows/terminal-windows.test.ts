import { describe, expect, it } from "vitest";
import { agentLog } from "../bench/index.js";
import { openSite, type Site } from "./session-server.js";
import { startAgent } from "./terminal-agent.js";
import { openBoard, panelTerminal } from "./terminal-page.js";

const WAIT = { timeout: 30_000 };

/** Returns the widths that the agent's terminal has had, in order. */
const widths = ({ sandbox }: Site) =>
  agentLog(sandbox.agentDir).flatMap(({ event, columns }) => (event === "resize" ? [Number(columns)] : []));

describe("two windows", () => {
  it("gives the agent the size of the window last clicked or typed into", async () => {
    const site = await openSite();
    const { server } = await startAgent(site, "until: never");
    const wide = await openBoard(server.url, { permissions: ["clipboard-read", "clipboard-write"] });
    const terminal = panelTerminal(wide);
    await terminal.open(/Fix the login/);
    await terminal.shows("esc to interrupt");
    const narrow = await openBoard(server.url, { beside: wide });
    await narrow.setViewportSize({ width: 800, height: 700 });
    const other = panelTerminal(narrow);
    await other.open(/Fix the login/);
    await other.shows("esc to interrupt");
    await expect.poll(() => new Set(widths(site)).size, WAIT).toBeGreaterThan(1);
    const small = widths(site).at(-1) ?? 0;

    await wide.keyboard.type("a");
    await expect.poll(() => widths(site).at(-1), WAIT).toBeGreaterThan(small);
    const large = widths(site).at(-1);
    await narrow.keyboard.type("b");
    await expect.poll(() => widths(site).at(-1), WAIT).toBe(small);
    await other.shows("❯ ab");
    await terminal.panel.locator(".xterm-screen").click();
    await expect.poll(() => widths(site).at(-1), WAIT).toBe(large);
    await terminal.shows(new RegExp(`^─{${large}}$`, "m"));
  });
});
