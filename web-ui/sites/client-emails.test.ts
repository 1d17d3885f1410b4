/*
 * Tests how the stored recipients are read and how a send ends, with the server's answer replaced
 * by a stub and the toasts collected as texts.
 */
import { afterEach, expect, it, vi } from "vitest";
import { queryClient } from "../kit/rpc.js";
import { dismissToast, subscribeToasts } from "../kit/toast-store.js";
import { answerCalls } from "../shell/page-server.fixture.js";
import { recipientsOf, sendEmail } from "./client-emails.js";

afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

it.each([
  ['["a@x","b@x"]', ["a@x", "b@x"]],
  ['{"0":"a@x"}', []],
  ["a@x", []],
])("finds the recipients in %j", (recipients, found) => expect(recipientsOf({ recipients })).toEqual(found));

// A partial failure still closes the e-mail, because the server has answered. Only a rejected call
// leaves it open.
it.each([
  [{ sent: 1, failed: 0 }, "success: Sent to 1 person.", true],
  [{ sent: 2, failed: 0 }, "success: Sent to 2 people.", true],
  [{ sent: 2, failed: 1 }, "error: Sent to 2, failed for 1. Still queued.", true],
  [new Error("No answer came."), "error: No answer came.", false],
])("sends only once when pressed repeatedly, and reports the result", async (answer, notice, isClosed) => {
  const send = vi.fn(() => (answer instanceof Error ? Promise.reject(answer) : answer));
  answerCalls({ "notify.send": send });
  const texts: string[] = [];
  const end = subscribeToasts((toasts) => {
    for (const { id, message, tone } of toasts) {
      texts.push(`${tone}: ${message}`);
      // Deferred to a microtask, so the store isn't changed while it is still telling its
      // subscribers.
      queueMicrotask(() => dismissToast(id));
    }
  });
  const close = vi.fn();
  // The second call starts before the first is answered. It must not reach the server, add a toast
  // or close anything.
  await Promise.all([sendEmail("e1", "New", close), sendEmail("e1", "New", close)]);
  end();
  expect(send).toHaveBeenCalledExactlyOnceWith({ id: "e1", subject: "New" });
  expect(texts).toEqual([notice]);
  expect(close).toHaveBeenCalledTimes(isClosed ? 1 : 0);
});
