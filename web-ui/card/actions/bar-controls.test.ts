import { expect, it } from "vitest";
import { type BarSituation, barControls } from "./bar-controls.js";

const backlog: BarSituation = {
  columnId: "backlog",
  sessionState: undefined,
  isLive: false,
  isFocusManaged: false,
  hasFolder: true,
  pushesOnComplete: true,
};

it.each<[string, Partial<BarSituation>, string[]]>([
  ["in Backlog", {}, ["start", "design"]],
  [
    "whose agent works",
    { columnId: "in-progress", sessionState: "running", isLive: true },
    ["complete", "pause", "finish", "design"],
  ],
  [
    "in Review",
    { columnId: "review", sessionState: "review", isLive: true },
    ["complete", "resume", "finish", "design"],
  ],
  [
    "in Review, where nothing is pushed",
    { columnId: "review", isLive: true, pushesOnComplete: false },
    ["complete", "resume", "design"],
  ],
  ["in Done, paused", { columnId: "done", sessionState: "paused" }, ["finish", "design"]],
  ["in the trash", { columnId: "trash" }, []],
  ["without a folder", { hasFolder: false }, ["start"]],
  ["that Focus works on", { isFocusManaged: true }, ["start"]],
  [
    "that Focus works on after an agent",
    { isFocusManaged: true, columnId: "review", sessionState: "paused" },
    ["start"],
  ],
  ["that was put back into Backlog", { sessionState: "paused" }, ["start", "resume", "finish", "design"]],
])("a card %s", (_, change, shown) => {
  const { session, ...controls } = barControls({ ...backlog, ...change });
  const names = Object.entries({ ...controls, ...(session && { [session]: true }) })
    .filter(([, isShown]) => isShown)
    .map(([name]) => name);
  expect(names.sort()).toEqual(shown.sort());
});
