/*
 * Tests which keys reach an agent that is asking for permission, where a stray key could give an
 * answer. Each test brings the agent to its question, moves the focus with the keyboard and
 * compares the bytes that the agent has received. Until the user types, Tab and Shift+Tab pass
 * through the terminal; after that, Tab belongs to the agent.
 */
import { expect, it } from "vitest";
import { agentEvent, releaseAgent } from "../bench/index.js";
import { cardOf } from "./board-page.js";
import { openSite } from "./session-server.js";
import { startAgent, typedTo } from "./terminal-agent.js";
import { openBoard, openReadable, terminalText } from "./terminal-page.js";

it("sends the agent no key by which the user only moves through the page, until they type something", async () => {
  const site = await openSite();
  const { server } = await startAgent(site, "permit: rm -rf old");
  const page = await openBoard(server.url, { viewport: { width: 1300, height: 900 } });
  const view = page.getByRole("region", { name: "Terminal", exact: true });
  const isInTerminal = () => view.evaluate((region) => region.contains(document.activeElement));
  const focused = () => page.evaluate(() => document.activeElement?.textContent ?? "");
  releaseAgent(site.sandbox.agentDir, "go");
  await agentEvent(site.sandbox.agentDir, "question");
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };

  await cardOf(page, "Fix the login").focus();
  // The key goes down here and is released after the loop. Pressing it again without a release
  // acts like a held key that repeats, now with the focus in the terminal, and none of it may
  // answer the question.
  await page.keyboard.down("Enter");
  await expect.poll(terminalText(view)).toContain("rm -rf old");
  await expect.poll(isInTerminal).toBe(true);
  for (let beat = 0; beat < 20; beat += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await view.getByText("Tab goes on.").waitFor();

  await press("Tab");
  expect(await isInTerminal()).toBe(false);
  const behind = await focused();
  // One step further and two back ends in the terminal again, this time entered from behind.
  await press("Tab", "Shift+Tab", "Shift+Tab");
  expect(await isInTerminal()).toBe(true);
  await press("Shift+Tab");
  expect(await focused()).toBe("Screen reader mode");
  await press("Shift+Tab");
  expect(await focused()).toBe("Comments");
  // From "Comments", the three steps are the screen reader button, the terminal and the element
  // behind it.
  await press("Tab", "Tab", "Tab");
  expect(await focused()).toBe(behind);
  expect(typedTo(site)).toBe("");

  // Shift+Tab enters the terminal and sends nothing. The arrow key counts as typing, so the Tab
  // after it is sent as well: "\x1b[B" and then "\t".
  await press("Shift+Tab", "ArrowDown", "Tab");
  await expect.poll(() => typedTo(site)).toBe("\x1b[B\t");
  expect(await view.getByText("Tab goes on.").isVisible()).toBe(false);
  // Now that Tab goes to the agent, this shortcut is still a way out by keyboard.
  await press("Control+.");
  expect(await focused()).toBe(behind);
});

it("lets Tab pass a terminal that has the focus before the first key press, like after a reload", async () => {
  const site = await openSite();
  const { server, id } = await startAgent(site, "permit: rm -rf old");
  releaseAgent(site.sandbox.agentDir, "go");
  await agentEvent(site.sandbox.agentDir, "question");
  const page = await openReadable(`${server.url}/?openCard=site/${id}`);
  const view = page.getByRole("region", { name: "Terminal", exact: true });
  const isInTerminal = () => view.evaluate((region) => region.contains(document.activeElement));
  await expect.poll(terminalText(view)).toContain("rm -rf old");
  await expect.poll(isInTerminal).toBe(true);
  // The hint must stay hidden here, because it would cover the question for users of a mouse.
  expect(await view.getByText("Tab goes on.").isVisible()).toBe(false);
  // This is the first key press on the page, so no earlier key could have told the terminal that
  // the user is just moving through.
  await page.keyboard.press("Tab");
  expect(await isInTerminal()).toBe(false);
  expect(typedTo(site)).toBe("");
});
