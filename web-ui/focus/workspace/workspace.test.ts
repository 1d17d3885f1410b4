import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Workspace } from "./workspace.js";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("fetch", () => Promise.reject(new Error("offline")));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const turnFile = (path: string) => ({ kind: "turnFile", path, at: 0 }) as const;

const openWorkspace = (isInPreview = false) => {
  const workspace = new Workspace("s1", "/shop", {
    turn: () => "working",
    lockedPaths: () => new Set(),
    showEditors: () => {},
    isInPreview: () => isInPreview,
    isInTabList: () => false,
    keepFocus: () => () => {},
  });
  workspace.change({ follow: "on" });
  return workspace;
};

it("handles a burst of changed files at once, follows the last one, and forgets them when the turn ends", () => {
  const workspace = openWorkspace();
  let changes = 0;
  workspace.subscribe(() => changes++);
  for (let at = 0; at < 1_000; at++) workspace.take(turnFile(`file-${at}.php`));
  vi.runAllTimers();
  expect(workspace.get().livePaths.size).toBe(1_000);
  expect(workspace.get().tabs.open).toEqual(["file-999.php"]);
  expect(changes).toBeLessThan(10);

  workspace.take(turnFile("late.php"));
  workspace.take({ kind: "turn", state: "idle", turnId: 1 });
  vi.runAllTimers();
  expect(workspace.get().livePaths.size).toBe(0);
});

it("doesn't follow the agent while a preview has the focus, because the user may be typing there", () => {
  const workspace = openWorkspace(true);
  workspace.take(turnFile("new.php"));
  vi.runAllTimers();
  expect(workspace.get()).toMatchObject({ tabs: { open: [] }, follow: "paused" });
});
