import { describe, expect, it } from "vitest";
import { agentLog, apiOf, releaseAgent, startServer } from "../bench/index.js";
import { hideTmux, openSite } from "./session-server.js";
import { numbersIn, numbersUpTo, startAgent, typedTo } from "./terminal-agent.js";
import { LOST_SERVER, openBoard, openProject, panelTerminal } from "./terminal-page.js";

describe("a card's terminal", () => {
  it.each([
    ["in tmux", true],
    ["without tmux", false],
  ])("%s shows every line and takes every key once", async (_, hasTmux) => {
    const site = await openSite();
    if (!hasTmux) hideTmux(site.sandbox);
    const orders = "print: 300 at 60 number\nask: Which one? | Red | Blue\nuntil: never";
    const { id: taskId, server } = await startAgent(site, orders);
    const page = await openBoard(server.url, { expectErrors: LOST_SERVER });
    const terminal = panelTerminal(page);
    await terminal.open(/Fix the login/);
    await terminal.shows("esc to interrupt");
    releaseAgent(site.sandbox.agentDir, "go");

    await terminal.shows(/number \d\d/);
    await page.reload();
    await openProject(page);
    // The prompt also contains the question, but not the line below its answers.
    await terminal.shows("to navigate");
    expect(numbersIn(await terminal.readAll())).toBe(numbersUpTo(300));

    // Typing scrolls down to the agent again.
    await terminal.scroll(-10);
    await expect.poll(terminal.text).not.toContain("Which one");
    await page.keyboard.press("2");
    await terminal.shows("The user chose: Blue");
    await page.keyboard.type("hello");
    await terminal.shows("❯ hello");
    await page.keyboard.press("Escape");
    await terminal.shows("Interrupted");
    expect(typedTo(site)).toBe("2hello\x1b");
    if (!hasTmux) return;

    await server.stop();
    const { session } = apiOf(await startServer(site.sandbox, { port: server.port }));
    // The server keeps typed keys for 3 seconds, but a busy machine may need longer to find the agent again.
    await expect.poll(async () => (await session.terminalBuffer.query({ taskId })).alive).toBe(true);
    await page.keyboard.type("!");
    await terminal.shows("❯ hello!");
    expect(typedTo(site)).toBe("2hello\x1b!");
    expect(
      agentLog(site.sandbox.agentDir).filter(({ event, terminal }) => event === "start" && terminal),
    ).toHaveLength(1);
  });
});
