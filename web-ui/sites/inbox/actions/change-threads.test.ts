/*
 * Tests the bulk changes to threads against faked server calls: what is sent, which ids the
 * callbacks get, and which notices appear. The tests share `reported`, which a subscription to the
 * notices fills as "tone: message"; the setup empties it before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { queryClient } from "../../../kit/rpc.js";
import { dismissToast, subscribeToasts } from "../../../kit/toast-store.js";
import { answerCalls } from "../../../shell/page-server.fixture.js";
import { archiveThreads, markThreadsRead } from "./change-threads.js";

let reported: string[];
let end: () => void;
beforeEach(() => {
  reported = [];
  end = subscribeToasts((toasts) => {
    for (const { id, message, tone } of toasts) {
      reported.push(`${tone}: ${message}`);
      // A notice left in the store would be in the next list too, and be reported twice. The
      // microtask puts the removal off until the listener is done.
      queueMicrotask(() => dismissToast(id));
    }
  });
});
afterEach(() => {
  end();
  queryClient.clear();
  vi.unstubAllGlobals();
});

it("archives one thread after the other, and reports a partial success", async () => {
  let underWay = 0;
  answerCalls({
    "inbox.archive": async ({ threadId }: { threadId: string }) => {
      underWay += 1;
      expect(underWay).toBe(1);
      // Gives a second call the chance to start. Without this pause `underWay` would be back at 0
      // before any other call, even if they were sent together.
      await Promise.resolve();
      underWay -= 1;
      if (threadId === "b") throw new Error("Gmail is busy");
      return { ok: true };
    },
  });
  const gone = vi.fn();
  const threads = ["a", "b", "c", "d"].map((threadId) => ({ threadId, latestMessageId: `${threadId}-1` }));
  await archiveThreads(threads.slice(0, 3), gone);
  await archiveThreads(threads.slice(3), gone);
  expect(gone.mock.calls).toEqual([[["a", "c"]], [["d"]]]);
  expect(reported).toEqual(["error: Archived 2 of 3 -- 1 failed: Gmail is busy", "success: Archived 1"]);
});

it("puts archived threads back into the inbox", async () => {
  const changed = vi.fn(() => ({ ok: true }));
  answerCalls({ "inbox.archive": () => ({ ok: true }), "inbox.setLabels": changed });
  let undo = () => {};
  const stop = subscribeToasts((toasts) => {
    // A list without an "Undo" button keeps the one found earlier, because the notice is soon
    // dismissed.
    undo = toasts.flatMap(({ actions = [] }) => actions).find(({ label }) => label === "Undo")?.run ?? undo;
  });
  const threads = ["a", "b"].map((threadId) => ({ threadId, latestMessageId: threadId }));
  await archiveThreads(threads, vi.fn());
  stop();
  undo();
  // `undo` returns before the requests are done, so the test waits for the second notice.
  await vi.waitFor(() => expect(reported).toEqual(["success: Archived 2", "success: 2 back in the inbox"]));
  expect(changed.mock.calls).toMatchObject([
    [{ threadId: "a", add: ["INBOX"] }],
    [{ threadId: "b", add: ["INBOX"] }],
  ]);
});

it("marks 230 threads in three requests", async () => {
  const portions: number[] = [];
  answerCalls({
    "inbox.markRead": ({ threadIds }: { threadIds: string[] }) => {
      portions.push(threadIds.length);
      // "t5" is in the first portion, which therefore marks 99. With 100 and 30 from the others,
      // that makes 229.
      const failed = threadIds.includes("t5") ? [{ threadId: "t5", error: "Gone" }] : [];
      return { marked: threadIds.length - failed.length, failed };
    },
  });
  const onRead = vi.fn();
  const ids = Array.from({ length: 230 }, (_, n) => `t${n}`);
  const threads = ids.map((threadId) => ({ threadId, latestMessageId: threadId }));
  await markThreadsRead(threads, { hides: true, onRead });
  expect(portions).toEqual([100, 100, 30]);
  expect(onRead.mock.calls.flat(2)).toEqual(ids.filter((id) => id !== "t5"));
  expect(reported).toEqual(["error: Marked 229 of 230 as read -- 1 failed: Gone"]);
});
