/*
 * Checks which session changes lead to a notification or to a sentence for screen readers, and
 * with what text. The notification tests call `openWindow` first, which replaces the browser's
 * globals with stubs that write to the shared arrays `shown` and `pressed`. After each test both
 * arrays are emptied and the real globals return, so no test sees another's entries. The last test
 * needs no stubs, because `describeSessionChanges` only compares two records.
 */
import { afterEach, expect, it, vi } from "vitest";
import { notifySessionTransitions } from "./session-notifications.js";
import { describeSessionChanges } from "./spoken-sessions.js";

/**
 * Also receives the focus and open calls of a click, so that a single array proves their order.
 */
const shown: string[] = [];
const pressed: (() => void)[] = [];

function openWindow(permission: string, visibilityState: string) {
  // Created anew for each call, because the permission is read from a static field of the
  // constructor.
  const Recorder = class {
    static permission = permission;
    constructor(title: string, { body }: { body: string }) {
      shown.push(`${title}: ${body}`);
    }
    /**
     * The code assigns `onclick`, so a setter is enough to catch the handler, which a test can
     * then call like a click.
     */
    set onclick(press: () => void) {
      pressed.push(press);
    }
    /**
     * The click handler calls this first and would throw without it.
     */
    close() {}
  };
  vi.stubGlobal("Notification", Recorder);
  vi.stubGlobal("document", { visibilityState });
  vi.stubGlobal("window", { focus: () => shown.push("in front") });
}

afterEach(() => {
  shown.length = 0;
  pressed.length = 0;
  vi.unstubAllGlobals();
});

/**
 * Against `now`, only "a" and "b" give news: "c" is unchanged, "paused" has no text, and "new" has
 * no earlier state.
 */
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

it("notifies the user of sessions that have failed or are ready for review since the last check", () => {
  openWindow("granted", "hidden");
  notify(false);
  // Reports the same changes again, because `before` isn't updated. Only the text for a review
  // depends on `cowork`.
  notify(true);
  expect(shown).toEqual([
    'Task Ready for Review: "Card a" is waiting for your review',
    'Task Failed: "Card b" encountered an error',
    "Ready for you: Card a",
    'Task Failed: "Card b" encountered an error',
  ]);
});

it("opens the card when its notification is clicked, and waits for the title of a card that is new to the page", async () => {
  openWindow("granted", "hidden");
  const title = Promise.resolve("Book the hall");
  notifySessionTransitions(
    new Map([["a", "running"]]),
    { a: { state: "review" } },
    () => title,
    false,
    (id) => shown.push(`card ${id}`),
  );
  // The notification was chained to this promise earlier, so it is shown before the test
  // continues.
  await title;
  pressed[0]?.();
  expect(shown).toEqual([
    'Task Ready for Review: "Book the hall" is waiting for your review',
    "in front",
    "card a",
  ]);
});

// Each row breaks just one of the two conditions, so each condition is tested alone.
it.each([
  ["denied", "hidden"],
  ["granted", "visible"],
])("shows nothing when notifications are %s and the page is %s", (permission, visibility) => {
  openWindow(permission, visibility);
  notify(false);
  expect(shown).toEqual([]);
});

it("describes what changed for the project's cards, including an agent that started", () => {
  const running = { state: "running", needsInput: false };
  const asking = { state: "running", needsInput: true };
  const last = { a: running, b: running, c: running, d: asking, e: running };
  // "d" asked before and "e" has no text for "paused", so both stay silent. "f" is announced
  // although it is new, unlike in notifications.
  const next = {
    ...{ a: asking, b: { state: "review" }, c: { state: "failed" }, d: asking, e: { state: "paused" } },
    f: running,
  };
  expect(describeSessionChanges(last, next, (id) => `Card ${id}`)).toEqual([
    "Card a needs input",
    "Card b is ready for review",
    "Card c failed",
    "Card f: started",
  ]);
});
