import { afterEach, expect, it, vi } from "vitest";
import { notifySessionTransitions } from "./session-notifications.js";
import { newsOfSessions } from "./spoken-sessions.js";

const shown: string[] = [];

function openWindow(permission: string, visibilityState: string) {
  const Recorder = class {
    static permission = permission;
    constructor(title: string, { body }: { body: string }) {
      shown.push(`${title}: ${body}`);
    }
  };
  vi.stubGlobal("Notification", Recorder);
  vi.stubGlobal("document", { visibilityState });
}

afterEach(() => {
  shown.length = 0;
  vi.unstubAllGlobals();
});

const before = new Map([
  ["a", "running"],
  ["b", "running"],
  ["c", "review"],
  ["d", "running"],
]);
const now = {
  a: { state: "review" },
  b: { state: "failed" },
  c: { state: "review" },
  d: { state: "paused" },
  new: { state: "review" },
};
const notify = (cowork: boolean) => notifySessionTransitions(before, now, (id) => `Card ${id}`, cowork);

it("tells what came to need the user since the last look", () => {
  openWindow("granted", "hidden");
  notify(false);
  notify(true);
  expect(shown).toEqual([
    'Task Ready for Review: "Card a" is waiting for your review',
    'Task Failed: "Card b" encountered an error',
    "Ready for you: Card a",
    'Task Failed: "Card b" encountered an error',
  ]);
});

it.each([
  ["denied", "hidden"],
  ["granted", "visible"],
])("is silent when notifications are %s and the page is %s", (permission, visibility) => {
  openWindow(permission, visibility);
  notify(false);
  expect(shown).toEqual([]);
});

it("says what came to the cards of the project, also that one has started", () => {
  const running = { state: "running", needsInput: false };
  const asking = { state: "running", needsInput: true };
  const last = { a: running, b: running, c: running, d: asking, e: running };
  const next = {
    ...{ a: asking, b: { state: "review" }, c: { state: "failed" }, d: asking, e: { state: "paused" } },
    f: running,
  };
  expect(newsOfSessions(last, next, (id) => `Card ${id}`)).toEqual([
    "Card a needs input",
    "Card b is ready for review",
    "Card c failed",
    "Card f: started",
  ]);
});
