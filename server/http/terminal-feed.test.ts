/*
 * Checks with fake timers when a feed sends output at once, when it joins it, and that no text
 * gets lost.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { TerminalFeed } from "./terminal-feed.js";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it("sends single pieces of output at once and joins those of a flood", async () => {
  const sent: [string, number][] = [];
  const feed = new TerminalFeed((text, offset) => sent.push([text, offset]));
  let total = 0;
  const push = (text: string) => {
    total += text.length;
    feed.push(text, total);
  };

  push("echo");
  expect(sent).toEqual([["echo", 4]]);

  const piece = "x".repeat(4_000);
  for (let count = 0; count < 50; count++) push(piece);
  // The echo and four pieces go out at once, 16,004 characters in total. Then 16 pieces at a time
  // reach 64,000 and are sent joined, twice, which makes 7 calls. The last 14 pieces wait for the
  // timer.
  const atOnce = sent.length;
  expect(atOnce).toBeLessThan(8);
  await vi.advanceTimersByTimeAsync(20);
  expect(sent).toHaveLength(atOnce + 1);
  expect(sent.map(([text]) => text).join("")).toBe(`echo${piece.repeat(50)}`);
  expect(sent.at(-1)?.[1]).toBe(total);

  push("echo");
  expect(sent.at(-1)).toEqual(["echo", total]);
});
