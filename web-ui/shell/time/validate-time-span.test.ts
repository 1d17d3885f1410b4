/*
 * Changes a valid entry and compares the complete list of messages, so an extra message or a
 * different order fails too.
 */
import { expect, it } from "vitest";
import { validateTimeSpan } from "./validate-time-span.js";

/**
 * Valid, but right at two limits: the minutes fill the whole span, and the end is exactly now.
 */
const span = {
  start: "2026-03-10T09:00",
  end: "2026-03-10T10:00",
  minutes: 60,
  description: "Built it\n- Tested it",
  now: new Date("2026-03-10T10:00").getTime(),
};

// A span of 24 hours with 961 minutes gets both 16-hour messages, but not the one about exceeding
// the span. An end at 10:06 is one minute beyond the five that are allowed.
it.each<[Partial<typeof span>, string[]]>([
  [{}, []],
  [
    { start: "", end: "", minutes: 0 },
    [
      "Started is missing. Pick the time the work began.",
      "Ended is missing. Pick the time the work finished.",
      "The time must be at least 1 minute.",
    ],
  ],
  [{ start: span.end }, ["Started must be before Ended."]],
  [{ minutes: 61 }, ["The time cannot be more than the span (1 h)."]],
  [{ end: "2026-03-10T10:06" }, ["Ended is more than 5 minutes in the future. Move Ended earlier."]],
  [
    { start: "2026-03-09T10:00", minutes: 961 },
    [
      "The span is over 16 hours. Marrowby takes at most 16 hours per entry; move Started later.",
      "The time cannot be more than 16 hours.",
    ],
  ],
  [{ description: " " }, ["Add a description."]],
  [{ description: "x".repeat(121) }, ["The first line is over 120 characters."]],
  [{ description: "a\nb" }, ['Start each line after the first with "- ".']],
  [{ description: "a\nb\nc\nd\ne\nf\ng" }, ["The description is over 6 lines."]],
])("finds what is wrong with %j", (change, problems) => {
  expect(validateTimeSpan({ ...span, ...change })).toEqual(problems);
});
