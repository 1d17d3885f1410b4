import { describe, expect, it } from "vitest";
import { parseEntries } from "../conversation/entry.js";
import { TranscriptActivity } from "./active-spans.js";

function computeActiveSpans(text: string) {
  const activity = new TranscriptActivity();
  for (const entry of parseEntries(text)) activity.add(entry);
  return activity.days();
}

const at = (time: string) => new Date(`2026-03-10T${time}Z`).toISOString();
const prompt = (time: string, more = {}) => ({
  type: "user",
  timestamp: at(time),
  message: { content: "go" },
  ...more,
});
const event = (time: string, more = {}) => ({ type: "assistant", timestamp: at(time), ...more });
const turn = (time: string, minutes: number) =>
  event(time, { type: "system", subtype: "turn_duration", durationMs: minutes * 60_000 });

/** Returns spans such as "10:00:00-10:05:00", with the day in front if it isn't 2026-03-10. */
function spansOf(entries: object[]): string[] {
  const clock = (ms: number) => new Date(ms).toISOString().slice(11, 19);
  return computeActiveSpans(entries.map((entry) => JSON.stringify(entry)).join("\n")).flatMap(
    ({ day, spans }) =>
      spans.map(([start, end]) => `${day === "2026-03-10" ? "" : `${day} `}${clock(start)}-${clock(end)}`),
  );
}

describe("the times of activity", () => {
  it.each<[string, object[], string[]]>([
    [
      "an unfinished turn until the agent's last sign",
      [prompt("10:00:00"), event("10:10:00"), event("10:20:00")],
      ["10:00:00-10:20:00"],
    ],
    [
      "no event after half an hour of silence",
      [prompt("10:00:00"), event("10:10:00"), event("10:50:00")],
      ["10:00:00-10:10:00"],
    ],
    [
      "at most five minutes of waiting for a turn",
      [prompt("10:00:00"), turn("10:10:00", 3)],
      ["10:02:00-10:10:00"],
    ],
    [
      "a prompt recorded just after its turn began",
      [prompt("10:00:01.500"), turn("10:05:00", 5)],
      ["10:00:00-10:05:00"],
    ],
    [
      "a short pause between turns as one span",
      [prompt("10:00:00"), turn("10:05:00", 5), prompt("10:08:00"), turn("10:10:00", 2)],
      ["10:00:00-10:10:00"],
    ],
    [
      "five minutes of a long pause",
      [prompt("10:00:00"), turn("10:05:00", 5), prompt("11:05:00"), turn("11:10:00", 5)],
      ["10:00:00-10:10:00", "11:05:00-11:10:00"],
    ],
    [
      "overlapping turns once",
      [prompt("10:00:00"), turn("10:05:00", 5), turn("10:06:00", 5), turn("10:20:00", 19)],
      ["10:00:00-10:20:00"],
    ],
    [
      "each day by itself",
      [prompt("23:58:00"), turn("23:59:30", 1.5), prompt("23:59:40"), event("23:59:50"), event("23:59:59")],
      ["23:58:00-23:59:59"],
    ],
    [
      "nothing without a person",
      [
        prompt("10:00:00", { isMeta: true }),
        prompt("10:01:00", { isCompactSummary: true }),
        prompt("10:02:00", { isSidechain: true }),
        prompt("10:03:00", { message: { content: [{ type: "tool_result" }] } }),
        turn("10:10:00", 10),
      ],
      [],
    ],
  ])("counts %s", (_, entries, expected) => {
    expect(spansOf(entries)).toEqual(expected);
  });

  it("splits a span at midnight, and skips lines that it can't read", () => {
    const end = {
      type: "system",
      subtype: "turn_duration",
      timestamp: "2026-03-11T00:03:00Z",
      durationMs: 300_000,
    };
    const text = [
      JSON.stringify(end),
      "null",
      '{"timestamp": "soon"}',
      '{"type": "us',
      JSON.stringify(prompt("23:58:00")),
    ];
    expect(computeActiveSpans(text.join("\n"))).toEqual([
      { day: "2026-03-10", spans: [[Date.parse(at("23:58:00")), Date.parse("2026-03-11T00:00:00Z")]] },
      {
        day: "2026-03-11",
        spans: [[Date.parse("2026-03-11T00:00:00Z"), Date.parse("2026-03-11T00:03:00Z")]],
      },
    ]);
  });
});
