/*
 * Takes one card's record through start, end, resumption and logging, with fixed times instead of
 * the clock. It is a single test because each call builds on the record that the calls before it
 * saved.
 */
import { expect, it } from "vitest";
import { beginAgentRun, endAgentRun, markAgentRunLogged, readAgentRun } from "./agent-runs.js";

const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 10, minute));
const iso = (minute: number) => at(minute).toISOString();
const MINUTE = 60_000;

it("keeps one span over several runs until it is logged", async () => {
  expect(await endAgentRun("shop", "card", at(0))).toBeNull();
  // Plain objects inherit this name, but only own keys count as records.
  expect(await readAgentRun("shop", "constructor")).toBeNull();
  expect(await beginAgentRun("shop", "card", at(0), "claude")).toEqual({
    startedAt: iso(0),
    agent: "claude",
  });
  // The run hasn't ended, so a second start leaves its record unchanged.
  expect(await beginAgentRun("shop", "card", at(1), "other")).toMatchObject({ agent: "claude" });
  const draft = { description: "Did it", tagIds: [3] };
  expect(await endAgentRun("shop", "card", at(5), draft)).toEqual({
    startedAt: iso(0),
    agent: "claude",
    workedMs: 5 * MINUTE,
    endedAt: iso(5),
    timeLogDraft: { ...draft, updatedAt: iso(5) },
  });
  // Ending it again adds no work.
  expect(await endAgentRun("shop", "card", at(7))).toMatchObject({ workedMs: 5 * MINUTE, endedAt: iso(7) });

  const resumed = await beginAgentRun("shop", "card", at(20), "cursor");
  expect(resumed).toMatchObject({ startedAt: iso(0), resumedAt: iso(20), agent: "cursor" });
  expect(resumed).not.toHaveProperty("endedAt");
  const ended = await endAgentRun("shop", "card", at(22));
  // 5 minutes from the first run and 2 from minute 20 to 22; the pause between them isn't counted.
  expect(ended).toMatchObject({ workedMs: 7 * MINUTE, endedAt: iso(22) });
  expect(ended).not.toHaveProperty("resumedAt");

  await markAgentRunLogged("shop", "card", { entryId: "e", destination: "marrowby", at: iso(23) });
  await markAgentRunLogged("shop", "nobody", { entryId: "e", destination: "marrowby", at: iso(23) });
  expect(await readAgentRun("shop", "nobody")).toBeNull();
  // The logged record is closed, so this start replaces it and takes over neither agent nor worked
  // time.
  expect(await beginAgentRun("shop", "card", at(30))).toEqual({ startedAt: iso(30) });
});
