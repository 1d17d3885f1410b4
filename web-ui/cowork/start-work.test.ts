/*
 * Checks what `startWork` does with a form's draft when the work starts, when the user types
 * during the start, and when the start fails. Each case runs a real draft through `startWork` with
 * a fake `begin`.
 */
import { expect, it, vi } from "vitest";
import { DraftKind } from "../kit/forms/drafts.js";
import { startWork } from "./start-work.js";

const EMPTY = { brief: "", site: "" };
const drafts = new DraftKind<typeof EMPTY>("start-work-test");

it.each<[string, { typed?: Partial<typeof EMPTY>; fails?: boolean }, Partial<typeof EMPTY>]>([
  ["is discarded once the work has started", {}, {}],
  [
    "stays complete if somebody has continued typing",
    { typed: { site: "next" } },
    { brief: "a", site: "next" },
  ],
  ["stays as it was if nothing was started", { fails: true }, { brief: "a", site: "old" }],
])("what is typed into a form %s", async (name, { typed, fails }, left) => {
  const form = drafts.entryOf(name);
  form.follow(EMPTY);
  form.change({ brief: "a", site: "old" });
  const onEmptied = vi.fn();
  const reportFailure = vi.fn();
  const isStarted = await startWork({
    form,
    onEmptied,
    // Typing here falls between the call of `awaitStart` and that of the function it returned, so
    // the draft no longer matches what was sent.
    async begin() {
      if (typed) form.change(typed);
      if (fails) throw new Error("Claude is not installed.");
    },
    startedText: "Started.",
    failureText: "Couldn't start",
    reportFailure,
  });
  expect(form.edits.typed).toEqual(left);
  // `onEmptied` may run only if the draft was discarded, which is when nothing is left.
  expect([isStarted, onEmptied.mock.calls.length]).toEqual([!fails, Object.keys(left).length === 0 ? 1 : 0]);
  expect(reportFailure.mock.calls).toEqual(fails ? [["Claude is not installed."]] : []);
});
