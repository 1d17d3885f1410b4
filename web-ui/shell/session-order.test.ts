import { describe, expect, it } from "vitest";
import {
  type ListedSession,
  moveInList,
  normalizeSortMode,
  orderSessions,
  type SessionSortMode,
  sessionGroupHeader,
  sessionKey,
  sessionStatusGroup,
} from "./session-order.js";

const session = (
  taskId: string,
  hour: number,
  state: string,
  more: Partial<ListedSession> = {},
): ListedSession => ({
  kind: "card",
  projectSlug: "shop",
  projectName: "Shop",
  taskId,
  state,
  startedAt: `2026-03-04T${10 + hour}:00:00Z`,
  ...more,
});

const sessions = [
  session("d", 1, "running", { projectSlug: "api", projectName: " " }),
  session("c", 3, "running"),
  session("b", 2, "paused", { needsInput: true }),
  session("a", 2, "completed"),
  session("f", 0, "waiting", { kind: "focus", startedAt: null, updatedAt: "2026-03-04T20:00:00Z" }),
];

describe("orderSessions", () => {
  const order = (mode: SessionSortMode, saved?: string[]) =>
    orderSessions(sessions, mode, saved)
      .rows.map(({ taskId }) => taskId)
      .join("");

  it.each<[SessionSortMode, string]>([
    ["grouped", "bdcfa"],
    ["project", "dabcf"],
    ["oldest", "dabcf"],
    ["newest", "fcbad"],
  ])("%s", (mode, rows) => expect(order(mode)).toBe(rows));

  it.each([
    ["what is gone is left out", ["shop:c", "gone:x", "focus:f"], "cfdab", 2],
    ["nothing saved", [], "dabcf", -1],
    ["all saved", sessions.map(sessionKey), "dcbaf", -1],
  ])("manual: %s", (_, saved, rows, dividerIndex) => {
    expect(order("manual", saved)).toBe(rows);
    expect(orderSessions(sessions, "manual", saved).dividerIndex).toBe(dividerIndex);
  });

  it("shows the header of each group once", () => {
    const headers = (mode: SessionSortMode) => {
      const { rows } = orderSessions(sessions, mode);
      return rows.map((row, index) => sessionGroupHeader(mode, row, rows[index - 1]));
    };
    expect(headers("grouped")).toEqual(["Needs you", "Running", null, "Waiting", "Paused / Disconnected"]);
    expect(headers("project")).toEqual(["api", "Shop", null, null, null]);
    expect(headers("oldest").filter(Boolean)).toEqual([]);
  });
});

it("groups a session by whether it needs the user, then by its state", () => {
  expect([sessionStatusGroup("paused", true), sessionStatusGroup("completed", false)]).toEqual([
    "needs-you",
    "idle",
  ]);
  expect([normalizeSortMode("manual"), normalizeSortMode("toString"), normalizeSortMode(null)]).toEqual([
    "manual",
    "grouped",
    "grouped",
  ]);
});

it.each([
  ["down", 0, 2, "bca"],
  ["up", 2, 0, "cab"],
  ["nowhere", 1, 1, "abc"],
  ["beyond the list", 0, 3, "abc"],
  ["from before it", -1, 0, "abc"],
])("moves an item %s", (_, from, to, list) => expect(moveInList([..."abc"], from, to).join("")).toBe(list));
