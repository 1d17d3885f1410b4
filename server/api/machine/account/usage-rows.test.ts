/*
 * Checks how both forms of the usage service's answer become rows, how rows get their labels, and
 * how stored snapshots are read back.
 */
import { expect, it } from "vitest";
import { gaugeLabels, storedSnapshot, usageRows } from "./usage-rows.js";

const five = { utilization: 12.5, resets_at: "2030-01-01T00:00:00Z" };
const shown = (body: unknown) =>
  usageRows(body).map(({ key, short, utilization }) => [key, short, utilization]);

// In the first case, 140 is cut to 100, the text "7" counts as 0, and the session comes first
// whatever the order of the fields. In the second, " Opus " and "OPUS" share the key
// "weekly_scoped:opus", so the first one's 1 percent stays, and `five_hour` is ignored because the
// list has a session.
it.each([
  [
    "fixed names",
    { seven_day: { utilization: 140 }, five_hour: five, seven_day_overage_included: { utilization: "7" } },
    [
      ["session", "5h", 12.5],
      ["weekly_all", "Week", 100],
      ["weekly_scoped:fable", "Fable", 0],
    ],
  ],
  [
    "a list, the first of each limit",
    {
      limits: [
        { kind: "weekly_scoped", percent: 1, scope: { model: { display_name: " Opus " } } },
        { kind: "weekly_scoped", percent: 2, scope: { model: { display_name: "OPUS" } } },
        { kind: "session", percent: 3 },
        { kind: "" },
        null,
      ],
      five_hour: five,
    },
    [
      ["weekly_scoped:opus", "Opus", 1],
      ["session", "5h", 3],
    ],
  ],
  [
    "a list without the main limits",
    { limits: [{ kind: "extra", group: "credits", percent: 4 }], five_hour: five },
    [
      ["session", "5h", 12.5],
      ["extra", "credits", 4],
    ],
  ],
  ["something else", { limits: "none" }, []],
  ["no object", ["five_hour"], []],
])("usageRows reads %s", (_, body, expected) => {
  expect(shown(body)).toEqual(expected);
});

it("usageRows accepts reset times as text or seconds, and only known ratings", () => {
  const limit = (more: object) => usageRows({ limits: [{ kind: "session", ...more }] })[0];
  expect(limit({ resets_at: 1_893_456_000, severity: "critical", is_active: true })).toMatchObject({
    resetsAt: "2030-01-01T00:00:00.000Z",
    severity: "critical",
    active: true,
  });
  // A time must be positive, a rating must be a known one, and only `true` itself makes a limit
  // active, so 1 doesn't.
  expect(limit({ resets_at: -1, severity: "dire", is_active: 1 })).toMatchObject({
    resetsAt: null,
    severity: null,
    active: false,
  });
});

// Either the group or the start of the kind can make a limit weekly. Without a scope, the group is
// the label, and without a group, the kind.
it.each([
  ["weekly_scoped", "", "Opus", { short: "Opus", label: "Opus weekly" }],
  ["monthly", "weekly", "Opus", { short: "Opus", label: "Opus weekly" }],
  ["monthly", "", "Opus", { short: "Opus", label: "Opus" }],
  ["monthly", "", "", { short: "monthly", label: "monthly" }],
])("gaugeLabels of %s, group %j, scope %j", (kind, group, scope, expected) => {
  expect(gaugeLabels(kind, group, scope)).toEqual(expected);
});

it("storedSnapshot reads what earlier versions have stored, and refuses incomplete values", () => {
  // `sevenDay` has no utilization, so it gives no row instead of one with 0 percent.
  const earlier = { fiveHour: { utilization: 5, resetsAt: "t" }, sevenDay: {}, fetchedAt: "f" };
  const now = storedSnapshot(earlier);
  expect(now).toMatchObject({ rows: [{ key: "session", utilization: 5, resetsAt: "t" }], fetchedAt: "f" });
  expect(storedSnapshot(now)).toEqual(now);
  // This row lacks required fields, and the value has no limits in the earlier form either.
  expect(storedSnapshot({ rows: [{ key: "session" }], fetchedAt: "f" })).toBeNull();
});
