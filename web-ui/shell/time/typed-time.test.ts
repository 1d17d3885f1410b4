/*
 * Checks how timeFields turns a measured time and the user's typing into a start, an end and a
 * number of minutes that fit together. Each table row holds an offer, the typed steps and the
 * expected result as one line of text, which shown builds by replaying the steps. The clock stands
 * at 10:00 on the test day. The last test swaps the offer between steps, to see what remains of a
 * typed duration.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { localDateString, localTimeString } from "../../../common/time/clock.js";
import { NOTHING_TYPED, timeFields } from "./typed-time.js";

const DAY = "2026-03-10";
const at = (time: string, day = DAY) => Date.parse(`${day}T${time}`);
// timeFields takes the later of the offer's now and Date.now(), so with the real clock, an end
// that is still to come here would count as past.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"], now: at("10:00") });
});
afterEach(() => {
  vi.useRealTimers();
});

type Step = ["date" | "start" | "end" | "minutes", string | number];

/** 40 minutes were measured since 9:00. The constants below differ from this in their start or their minutes. */
const MEASURED = { startedAt: at("09:00"), minutes: 40, now: at("10:00"), offered: "these" };
const SHORT = { ...MEASURED, startedAt: at("09:53"), minutes: 7 };
const OPEN = { ...MEASURED, minutes: 0 };
const EARLIER = { ...MEASURED, startedAt: at("12:00", "2026-03-03") };
const LATE = { ...MEASURED, startedAt: at("23:50", "2026-03-09") };

/**
 * Passes each typed state into a new timeFields call, because every change builds on the fields
 * that the previous one produced. The day appears only if it isn't the test day, and "!" marks a
 * problem.
 */
function shown(offer: typeof MEASURED, steps: Step[], hasBreaks = false): string {
  const typed = steps.reduce(
    (now, [part, value]) => timeFields(offer, now, hasBreaks).type(part, value),
    NOTHING_TYPED,
  );
  const { start, end, minutes, problem } = timeFields(offer, typed, hasBreaks);
  const day = localDateString(new Date(start));
  const times = [start, end].map((time) => localTimeString(new Date(time))).join("-");
  // Drops only false and null. A filter for truthy values would also lose the 0 in "09:00-10:00 0
  // !".
  return [day !== DAY && day, times, minutes, problem && "!"]
    .filter((part) => part !== false && part !== null)
    .join(" ");
}

// Without breaks, the minutes have to fill the span, so one typed value moves another. After
// 07:00, 09:30 and then 60 minutes, the oldest entry gives way, which leaves 08:30 to 09:30. For
// work that began at 23:50, a typed start of 00:30 means the next day, which is 40 minutes away
// instead of more than 23 hours.
it.each<[string, typeof MEASURED, Step[], string]>([
  ["nothing", MEASURED, [], "09:00-09:40 40"],
  [
    "nothing, where the rounded time is longer than what has passed",
    { ...SHORT, minutes: 10 },
    [],
    "09:50-10:00 10",
  ],
  ["nothing, where nothing was measured", OPEN, [], "09:00-10:00 0 !"],
  ["a duration that fits", MEASURED, [["minutes", 50]], "09:00-09:50 50"],
  ["a longer one", MEASURED, [["minutes", 120]], "08:00-10:00 120"],
  ["one where nothing was measured", OPEN, [["minutes", 15]], "09:45-10:00 15"],
  ["the start", MEASURED, [["start", "08:30"]], "08:30-09:10 40"],
  ["a start that leaves less", MEASURED, [["start", "09:45"]], "09:45-10:00 15"],
  ["a start where nothing was measured", OPEN, [["start", "08:30"]], "08:30-10:00 90"],
  ["the end", MEASURED, [["end", "09:30"]], "08:50-09:30 40"],
  [
    "start and end",
    MEASURED,
    [
      ["start", "07:00"],
      ["end", "09:30"],
    ],
    "07:00-09:30 150",
  ],
  [
    "end and start",
    OPEN,
    [
      ["end", "09:30"],
      ["start", "07:00"],
    ],
    "07:00-09:30 150",
  ],
  [
    "start and duration",
    MEASURED,
    [
      ["start", "07:00"],
      ["minutes", 60],
    ],
    "07:00-08:00 60",
  ],
  [
    "duration and start",
    MEASURED,
    [
      ["minutes", 60],
      ["start", "07:00"],
    ],
    "07:00-08:00 60",
  ],
  [
    "all three, of which the last two stay",
    MEASURED,
    [
      ["start", "07:00"],
      ["end", "09:30"],
      ["minutes", 60],
    ],
    "08:30-09:30 60",
  ],
  [
    "what ends in the future",
    MEASURED,
    [
      ["start", "09:30"],
      ["minutes", 60],
    ],
    "09:30-10:30 60 !",
  ],
  ["the start of work from an earlier day", EARLIER, [["start", "08:00"]], "2026-03-03 08:00-08:40 40"],
  ["a start after midnight", LATE, [["start", "00:30"]], "00:30-01:10 40"],
  ["an end this morning", LATE, [["end", "09:30"]], "08:50-09:30 40"],
  ["another day", MEASURED, [["date", "2026-03-09"]], "2026-03-09 09:00-09:40 40"],
  [
    "another day, then a time",
    MEASURED,
    [
      ["date", "2026-03-09"],
      ["start", "08:00"],
    ],
    "2026-03-09 08:00-08:40 40",
  ],
  [
    "a year, digit by digit",
    MEASURED,
    [
      ["date", "0002-03-10"],
      ["date", "2026-03-08"],
    ],
    "2026-03-08 09:00-09:40 40",
  ],
  [
    "an end after midnight",
    MEASURED,
    [
      ["date", "2026-03-09"],
      ["start", "23:00"],
      ["end", "00:30"],
    ],
    "2026-03-09 23:00-00:30 90",
  ],
])("adjusts the fields to each other: %s", (_, offer, steps, expected) => {
  expect(shown(offer, steps)).toBe(expected);
});

// With breaks, the minutes may be fewer than the span, such as 40 between 09:00 and 10:00. The
// typed times contain their date here, so no day has to be worked out for them.
it.each<[string, typeof MEASURED, Step[], string]>([
  ["nothing", MEASURED, [], "09:00-10:00 40"],
  ["a shorter duration", MEASURED, [["minutes", 20]], "09:00-10:00 20"],
  ["a longer one than the session", SHORT, [["minutes", 15]], "09:45-10:00 15"],
  ["a start", MEASURED, [["start", `${DAY}T08:00`]], "08:00-10:00 40"],
  [
    "start and end",
    MEASURED,
    [
      ["start", `${DAY}T07:00`],
      ["end", `${DAY}T09:30`],
    ],
    "07:00-09:30 150",
  ],
  [
    "all three",
    MEASURED,
    [
      ["start", `${DAY}T07:00`],
      ["end", `${DAY}T09:30`],
      ["minutes", 90],
    ],
    "07:00-09:30 90",
  ],
])("leaves room for breaks if the tracker accepts them: %s", (_, offer, steps, expected) => {
  expect(shown(offer, steps, true)).toBe(expected);
});

it("uses a typed duration only for the hours that it was typed for", () => {
  const typed = timeFields(MEASURED, NOTHING_TYPED).type("minutes", 150);
  expect(timeFields(MEASURED, typed)).toMatchObject({ minutes: 150, hint: null });
  // Another value of offered means that the 150 minutes were typed for other hours. They no longer
  // count and only show up in the hint, as 2h 30m.
  const others = { ...MEASURED, minutes: 45, offered: "others" };
  const later = timeFields(others, typed);
  expect(later).toMatchObject({ minutes: 45, hint: "You had typed 2h 30m." });
  // Typing only a start stores a length of 0, which ends the hint.
  expect(timeFields(others, later.type("start", "08:00"))).toMatchObject({ minutes: 45, hint: null });
});
