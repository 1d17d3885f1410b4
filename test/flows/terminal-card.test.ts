import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { startServer } from "../bench/index.js";
import { hideTmux, openSite, startsOf } from "./session-server.js";
import { startAgent, typedTo } from "./terminal-agent.js";
import { openBoard, terminalText } from "./terminal-page.js";

async function openCard(url: string, id: string): Promise<Page> {
  const page = await openBoard(url, { viewport: { width: 1300, height: 900 } });
  await page.goto(`${url}/?openCard=site/${id}`);
  await page.getByRole("heading", { name: "Fix the login", level: 2 }).waitFor();
  return page;
}

describe("the terminal on a card's screen", { timeout: 120_000 }, () => {
  it("can be read aloud, and takes the same keys then", async () => {
    const site = await openSite();
    const { server, id } = await startAgent(site, "until: never");
    const page = await openCard(server.url, id);
    const text = terminalText(page.getByRole("region", { name: "Terminal", exact: true }));
    await expect.poll(text, { timeout: 10_000 }).toContain("esc to interrupt");

    const isOn = () => page.getByRole("button", { name: "Screen reader mode" }).getAttribute("aria-pressed");
    await page.getByRole("button", { name: "Screen reader mode" }).focus();
    await page.keyboard.press("Enter");
    await page.keyboard.press("Tab");
    // The page has keys of its own for these.
    await page.keyboard.type("c?");
    await page.keyboard.insertText("😀");
    await expect.poll(text).toContain("❯ c?😀");
    await page.keyboard.press("Escape");
    await expect.poll(text).toContain("Interrupted");
    expect(typedTo(site)).toBe("c?😀\x1b");
    expect(await page.getByRole("heading", { name: "Fix the login", level: 2 }).isVisible()).toBe(true);
    expect(await page.getByRole("dialog").count()).toBe(0);

    await page.goto(`${server.url}/?openCard=site/${id}`);
    await expect.poll(isOn).toBe("true");
  });

  it("tells that the agent went with the server, and brings it back", async () => {
    const site = await openSite();
    hideTmux(site.place);
    const { server, id } = await startAgent(site, "until: never");
    await server.kill();
    rmSync(join(site.place.dataDir, "buffers"), { recursive: true, force: true });
    const next = await startServer(site.place);
    const page = await openCard(next.url, id);
    await page.getByRole("heading", { name: "Session interrupted" }).waitFor();
    await page.getByRole("button", { name: "Resume Session" }).click();
    const text = terminalText(page.getByRole("region", { name: "Terminal", exact: true }));
    await expect.poll(text, { timeout: 20_000 }).toContain("for shortcuts");
    expect(startsOf(site.place)).toHaveLength(2);
    await page.keyboard.type("hello");
    await expect.poll(text).toContain("❯ hello");
  });
});
