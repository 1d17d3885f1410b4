/*
 * Checks the time arithmetic for cards, clock values and time sheets against a fixed moment, so
 * that no result depends on when the tests run. Expected values are worked out by hand as instants
 * in UTC or as wall-clock text in the zone that the hooks set. The time sheet tests share one set
 * of entries and derive changed copies from it, so their sums depend on each other's numbers:
 * changing an entry there shifts several expectations.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { cardWorkedMs, loggableSeconds, timeLogSpanStart } from "./card-time.js";
import {
  formatElapsed,
  formatMinutes,
  joinHoursMinutes,
  localToUtcDateTime,
  roundUpToFiveMinutes,
  splitMinutes,
} from "./clock.js";
import {
  activeEntryElapsedMs,
  entriesStartDateTime,
  entriesTotalMs,
  isStillUnlogged,
  runSpanSince,
  type TimeSheetEntry,
  timeEntryDurationMs,
  timeEntryLabel,
  unloggedTime,
} from "./entries.js";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/**
 * This is 17:30 on the same day in the test zone, which is 5:30 ahead of UTC.
 */
const now = Date.parse("2026-03-04T12:00:00Z");
const at = (time: string) => `2026-03-04T${time}:00.000Z`;

// A time zone with half an hour reveals code that confuses local time and UTC.
const { TZ } = process.env;
// The tables of `it.each` are built before this hook runs, so they may only hold UTC instants or
// literal text, not values computed in local time.
beforeEach(() => {
  process.env.TZ = "Asia/Kolkata";
});
afterEach(() => {
  // Assigning undefined would store the text "undefined" as the zone, so an unset variable has to
  // be deleted.
  if (TZ === undefined) delete process.env.TZ;
  else process.env.TZ = TZ;
});

describe("a time sheet", () => {
  const entry = (id: string, more: Partial<TimeSheetEntry>): TimeSheetEntry => ({
    id,
    start: at("08:00"),
    end: at("09:00"),
    overrideMs: null,
    loggedAt: null,
    source: "run",
    ...more,
  });
  // These last 60, 10, 20 and 15 minutes. The typed 10 minutes replace a measured 90.
  const sheet = [
    entry("logged", { loggedAt: at("10:00") }),
    entry("typed", { start: at("07:30"), overrideMs: 10 * MINUTE, source: "manual" }),
    entry("late", { start: at("10:00"), end: at("10:20") }),
    entry("active", { start: at("11:30"), end: at("11:45") }),
  ];

  it("uses an entry's typed duration, or else its start and end", () => {
    const durations = [...sheet, entry("backwards", { end: at("07:00") })].map(timeEntryDurationMs);
    expect(durations).toEqual([HOUR, 10 * MINUTE, 20 * MINUTE, 15 * MINUTE, 0]);
    // A typed zero counts as a duration. A check for truthiness would fall back to the measured
    // hour.
    expect(timeEntryDurationMs(entry("zero", { overrideMs: 0 }))).toBe(0);
  });

  it("includes the running entry up to now", () => {
    // Work was last seen at 11:45, a pause of only 15 minutes, so the entry counts from 11:30 up
    // to now.
    expect(activeEntryElapsedMs(sheet, "active", now)).toBe(30 * MINUTE);
    expect(activeEntryElapsedMs(sheet, "gone", now)).toBeNull();
    expect(entriesTotalMs(sheet, "active", now)).toBe(2 * HOUR);
    // Without an active id, the last entry counts only to its end: 60 + 10 + 20 + 15.
    expect(entriesTotalMs(sheet, null, now)).toBe(105 * MINUTE);
  });

  // The limit is exclusive: a pause of 29 minutes still counts, one of exactly 30 doesn't. Without
  // an end, the pause is measured from the start.
  it.each([
    ["a short pause", at("11:31"), 30 * MINUTE],
    ["a long one, without it", at("11:30"), 0],
    ["a start that nothing followed", null, 0],
  ])("shows how much of the running entry will be logged: %s", (_, end, ms) => {
    expect(activeEntryElapsedMs([entry("active", { start: at("11:30"), end })], "active", now)).toBe(ms);
  });

  it("offers to log entries that are neither logged nor running", () => {
    expect(unloggedTime(sheet, "active")).toEqual({ entryIds: ["typed", "late"], ms: 30 * MINUTE });
  });

  it.each([
    ["nothing happened", {}, true],
    ["the running entry ended", { active: { end: at("12:00") } }, true],
    ["an entry was logged", { late: { loggedAt: at("12:00") } }, false],
    ["an entry was changed", { late: { overrideMs: HOUR } }, false],
    ["an entry was deleted", { late: null }, false],
  ])("checks whether the same time can still be logged if %s", (_, changes, isSame) => {
    const taken = unloggedTime(sheet, "active");
    const change = new Map<string, object | null>(Object.entries(changes));
    // Null removes an entry. An id without a change yields undefined, which spreads to nothing.
    const later = sheet
      .filter(({ id }) => change.get(id) !== null)
      .map((one) => ({ ...one, ...change.get(one.id) }));
    // Only the ids taken before are compared, so the ended entry is ignored. The changed one fails
    // by its sum, 70 minutes instead of 30.
    expect(isStillUnlogged(taken, later, null)).toBe(isSame);
  });

  it("returns how much of a run the agent worked", () => {
    // An entry that starts exactly at `since` is included: 20 minutes of "late" and 30 of
    // "active".
    expect(runSpanSince(sheet, "active", at("10:00"), now)).toEqual({
      totalMs: 2 * HOUR,
      workedMs: 50 * MINUTE,
    });
    expect(runSpanSince(sheet, "active", null, now)).toBeNull();
  });

  it.each([
    ["the earliest chosen entry", ["late", "typed"], 0, { date: "2026-03-04", time: "13:00" }],
    ["a time before now", [], HOUR, { date: "2026-03-04", time: "16:30" }],
    ["now, without a length", [], -HOUR, { date: "2026-03-04", time: "17:30" }],
  ])("starts a log at %s", (_, ids, fallback, start) => {
    // The earliest start wins whatever the order of ids: 07:30 UTC is 13:00 here. A negative
    // fallback counts as zero.
    expect(entriesStartDateTime(sheet, new Set(ids), now, fallback)).toEqual(start);
  });
});

describe("clock functions", () => {
  it.each([
    [3_723_000, "1h 2m 03s"],
    [59_999, "0m 59s"],
    [-5, "0m 00s"],
  ])("format %i elapsed milliseconds", (ms, text) => expect(formatElapsed(ms)).toBe(text));

  it.each([
    [0, "0 min"],
    [59.9, "59 min"],
    [120, "2 h"],
    [65, "1 h 5 min"],
  ])("format %d minutes", (minutes, text) => expect(formatMinutes(minutes)).toBe(text));

  it("split and join hours", () => {
    expect(splitMinutes(-3)).toEqual({ hours: 0, minutes: 0 });
    // Fields are rounded down and limited separately, so 75 minutes become 59 and don't carry into
    // the hours.
    expect(joinHoursMinutes(1.9, 75)).toBe(119);
    expect(joinHoursMinutes(-1, -5)).toBe(0);
    expect([0, 61 * MINUTE, 65 * MINUTE].map(roundUpToFiveMinutes)).toEqual([
      { hours: 0, minutes: 0 },
      { hours: 1, minutes: 5 },
      { hours: 1, minutes: 5 },
    ]);
  });

  it("convert a local time to UTC, across midnight", () => {
    expect(localToUtcDateTime("2026-03-04", "03:15")).toEqual({ date: "2026-03-03", time: "21:45" });
  });
});

describe("the time of a card", () => {
  it("is how long it was in progress since the session started", () => {
    const card = { totalTimeMs: HOUR, inProgressSince: now - 10 * MINUTE };
    // 60 minutes stored plus 10 running, less the 20 from before the session.
    expect(cardWorkedMs(card, 20 * MINUTE, now)).toBe(50 * MINUTE);
    expect(cardWorkedMs({}, HOUR, now)).toBe(0);
    // A start in the future adds nothing instead of reducing the stored time.
    expect(cardWorkedMs({ totalTimeMs: 5, inProgressSince: now + HOUR }, undefined, now)).toBe(5);
  });

  // One millisecond over 10 minutes fills a third step of five. The cap drops the started minute,
  // so 7.9 becomes 7.
  it.each([
    ["rounded up", 10 * MINUTE + 1, HOUR, 15 * 60],
    ["left as it is on a whole step", 10 * MINUTE, HOUR, 10 * 60],
    ["capped by the time that passed", 10 * MINUTE, 7.9 * MINUTE, 7 * 60],
    ["nothing before it began", MINUTE, -HOUR, 0],
  ])("is logged %s", (_, worked, span, seconds) => expect(loggableSeconds(worked, span)).toBe(seconds));

  it.each([
    ["its session", at("10:00"), at("10:00")],
    ["at most 16 hours ago", "2026-03-01T00:00:00Z", "2026-03-03T20:00:00.000Z"],
    ["an hour ago without a session", null, at("11:00")],
  ])("starts with %s", (_, session, start) => expect(timeLogSpanStart(session, now)).toBe(start));
});

it.each([
  ["manual", "2026-03-04T06:30:00Z", "2026-03-04T07:30:00Z", ""],
  ["run", "2026-03-04T17:40:00Z", null, " · 23:10"],
  ["run", "2026-03-04T17:40:00Z", "2026-03-04T17:50:00Z", " · 23:10 - 23:20"],
  // These times are on the same day in UTC, but not in the local time zone.
  ["run", "2026-03-04T17:40:00Z", "2026-03-04T18:50:00Z", " · 23:10 - 00:20 +1d"],
])("labels a %s entry from %s to %s", (source, start, end, times) => {
  // The day's wording depends on the machine's locale, so it is computed here, after the hook has
  // set the zone.
  const day = new Date(start).toLocaleDateString(undefined, { month: "short", day: "numeric" });
  expect(timeEntryLabel({ source, start, end })).toBe(day + times);
});
