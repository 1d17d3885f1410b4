import { describe, expect, it } from "vitest";
import { decidePrimaryStamp, isAssignedTo, type StampDecision } from "./primary-stamp.js";

type Owner = Parameters<typeof decidePrimaryStamp>[0];
const me = { id: 7, name: "Ann Lee" };

describe("decidePrimaryStamp", () => {
  it.each<[string, Owner, typeof me | null, StampDecision]>([
    ["an id of another service", { primaryAssigneeUserId: "user_7" }, me, { kind: "proceed" }],
    ["nobody, with nobody signed in", {}, null, { kind: "proceed" }],
    ["nobody", {}, me, { kind: "autoStamp", userId: 7, name: "Ann Lee" }],
    [
      "nobody, and a person without a name",
      {},
      { id: 7, name: "" },
      { kind: "autoStamp", userId: 7, name: "User 7" },
    ],
    ["somebody, with nobody signed in", { primaryAssigneeUserId: 8 }, null, { kind: "proceed" }],
    ["this person, as text", { primaryAssigneeUserId: "7" }, me, { kind: "proceed" }],
    [
      "another person",
      { primaryAssigneeUserId: "8", primaryAssigneeName: "Bo" },
      me,
      { kind: "mismatch", existingName: "Bo", existingUserId: 8 },
    ],
    [
      "another person without a name",
      { primaryAssigneeUserId: 8 },
      me,
      { kind: "mismatch", existingName: "User 8", existingUserId: 8 },
    ],
  ])("decides for a card that belongs to %s", (_, card, person, expected) => {
    expect(decidePrimaryStamp(card, person)).toEqual(expected);
  });
});

it.each([
  [undefined, null, true],
  ["", null, true],
  ["user_7", null, true],
  ["7 ", me, true],
  [8, me, false],
  [7, null, false],
])(
  "checks whether a card of %j can start together with others for %j: %s",
  (primaryAssigneeUserId, person, expected) => {
    expect(isAssignedTo({ primaryAssigneeUserId }, person)).toBe(expected);
  },
);
