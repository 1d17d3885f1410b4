/*
 * Checks the timing rules of the scheduler, the late reports to the team cloud, and the grouping
 * of a run's facts for display. The timing checks are pure calls with fixed dates and runs. The
 * report check writes item lines and unfinished reports to the local store first, then sends them
 * through a fake client that notes the run ids. One sample item line serves the batch, report and
 * grouping checks, which spread it to vary single fields.
 */
import { describe, expect, it } from "vitest";
import type { BrainLoadItemLine, BrainRun } from "../../../common/records/brain-load.js";
import { openSandbox } from "../../../test/bench/index.js";
import { backfillBatches, backfillPastRuns } from "./backfill.js";
import type { RunEvent } from "./brain-load-client.js";
import { runGroups } from "./run-detail.js";
import { isDue, lastStart } from "./scheduler.js";
import { addUnfinished, appendItemLines, readUnfinished } from "./state.js";
import { sendUnfinishedFinishes } from "./unfinished.js";

/**
 * Texts without a zone are parsed as local time, which matches the local hours and dates that
 * `isDue` compares, so the cases hold in any time zone.
 */
const at = (text: string) => new Date(text);

// Daily needs 06:00 or later and no start on the same calendar day, so a start at 00:10 blocks
// 09:00. Weekly ignores the hour and counts a full 7 days, so one minute less is not yet due.
it.each([
  ["daily", "2026-02-02T23:00", "2026-02-03T05:59", false],
  ["daily", "2026-02-02T23:00", "2026-02-03T06:00", true],
  ["daily", "2026-02-03T00:10", "2026-02-03T09:00", false],
  ["daily", null, "2026-02-03T05:00", false],
  ["weekly", null, "2026-02-03T05:00", true],
  ["weekly", "2026-02-03T05:00", "2026-02-10T04:59", false],
  ["weekly", "2026-02-03T05:00", "2026-02-10T05:00", true],
  ["manual", null, "2026-02-03T09:00", false],
] as const)(
  "checks whether a %s setup that last ran at %s is due at %s: %s",
  (schedule, last, now, expected) => {
    expect(isDue({ schedule }, last && at(last).getTime(), at(now))).toBe(expected);
  },
);

it("counts only the user's own runs for the same department, and no undone ones", () => {
  const run: BrainRun = {
    id: "1",
    clientSlug: "acme",
    startedAt: "2026-02-01T00:00:00Z",
    status: "failed",
    runnerName: "Ana",
    groupId: "sales",
    groupName: "Sales",
    mine: true,
    counts: null,
  };
  // Four days newer than `run`, so `lastStart` would return this date if it let through any of the
  // variants below.
  const later = { ...run, startedAt: "2026-02-05T00:00:00Z" };
  const runs = [
    run,
    { ...later, mine: false },
    { ...later, groupId: null },
    { ...later, status: "undone" as const },
  ];
  // The run counts although it failed, so a failed run isn't started again on the same day.
  expect(lastStart(runs, { saveTo: "sales" })).toBe(Date.parse(run.startedAt));
  expect(lastStart(runs, { saveTo: "other" })).toBeNull();
});

const line: BrainLoadItemLine = {
  runId: "1",
  key: "gmail:<a@b>",
  title: "Stock",
  status: "done",
  kind: "gmail",
  entries: [
    { title: "New", outcome: "ADD" },
    { title: "Old", outcome: "NOOP" },
    { title: "", outcome: "NOOP:blocked" },
    { title: "Guess", outcome: "dropped:date-mismatch" },
  ],
};

it("sends the brain's log only facts that became no entry, in batches that the cloud accepts", () => {
  const lines = Array.from({ length: 201 }, (_, index) => ({ ...line, key: `drive:${index}` }));
  // The first line holds only an ADD, so it yields nothing to send. The other 202 lines split into
  // 200 and 2.
  const batches = backfillBatches([{ ...line, entries: line.entries.slice(0, 1) }, line, ...lines]);
  expect(batches.map((batch) => batch.length)).toEqual([200, 2]);
  // Of the four entries, the ADD and the blocked one are left out. The link is built from the item
  // key, without its angle brackets.
  expect(batches[0]?.[0]).toMatchObject({
    results: [{ outcome: "NOOP" }, { outcome: "dropped:date-mismatch" }],
    source: { url: "https://mail.google.com/mail/u/0/#search/rfc822msgid%3Aa%40b" },
  });
});

it("reports runs only to the team cloud that they were for, and keeps the other reports", async () => {
  openSandbox({ apply: true });
  const [ours, theirs] = ["https://ours.example", "https://theirs.example"];
  const tallies = { scanned: 0, sentToLlm: 0, created: 0, updated: 0, superseded: 0, noop: 0 };
  const counts = { ...tallies, skipped: {}, dropped: {}, failed: [] };
  for (const [runId, cloud] of Object.entries({ a: ours, b: theirs })) {
    await appendItemLines("acme", [{ ...line, runId, cloud }]);
    await addUnfinished("acme", { runId, status: "done", counts, cloud });
  }
  const reported: string[] = [];
  const report = async (_client: string, runId: string) => {
    reported.push(runId);
    return true;
  };
  await backfillPastRuns({ address: ours, backfillRun: report }, "acme");
  await sendUnfinishedFinishes(
    { finishRun: async (client, runId) => void (await report(client, runId)) },
    "acme",
    ours,
  );
  // Run "a" appears twice because the backfill and the resending each report it once.
  expect(reported).toEqual(["a", "a"]);
  expect((await readUnfinished("acme")).map(({ runId }) => runId)).toEqual(["b"]);
});

describe("runGroups", () => {
  const event: RunEvent = {
    id: "e",
    action: "refused",
    memoryId: null,
    matchId: null,
    title: null,
    text: null,
    detail: { reason: "date-mismatch", sourceUrl: "javascript:x", sourceTitle: "Mail" },
    backfilled: false,
    sourceKey: line.key,
    actor: { kind: "load" },
  };
  const facts = (events: RunEvent[], lines = [line]) =>
    runGroups(events, lines).map(({ part, facts }) => [
      part,
      facts.map(({ action, title }) => `${action} ${title}`),
    ]);

  it("shows this machine's notes if the cloud has no events", () => {
    expect(facts([])).toEqual([["source", ["added New", "known Old", "blocked null", "refused Guess"]]]);
  });

  it("adds missing facts to the cloud's events without repeating any", () => {
    expect(runGroups([event], [line])[0]).toMatchObject({ title: "Mail", url: null, kind: "email" });
    // The event has no title, so "Guess" comes from the local line with the same source and
    // reason. "New" is absent, because an ADD isn't filled in from local notes once the cloud has
    // events.
    expect(facts([event])).toEqual([["source", ["refused Guess", "known Old", "blocked null"]]]);
    const known = { ...event, id: "x:0", action: "known", backfilled: true };
    const blocked = { ...event, id: "b", action: "blocked" };
    expect(facts([event, known, blocked])).toEqual([
      ["source", ["refused Guess", "known Old", "blocked null"]],
    ]);
  });

  it("puts facts without a source last, and shows why a source failed", () => {
    const undo = { ...event, sourceKey: null, actor: { kind: "person" } };
    const failed = { ...line, key: "drive:x", status: "failed-permanent", reason: "Broken", entries: [] };
    // The undo event goes in first, so the order below comes from the grouping and not from the
    // input.
    const groups = runGroups([undo, { ...undo, actor: { kind: "load" } }], [failed]);
    expect(groups.map(({ part }) => part)).toEqual(["source", "unrecorded", "undo"]);
    expect(groups[0]?.failed).toEqual({ permanent: true, reason: "Broken" });
  });
});
