import { getQueryKey } from "@trpc/react-query";
import { describe, expect, it, vi } from "vitest";
import type { MergedWork } from "../../../common/merged-work.js";
import { queryClient, rpc } from "../../kit/rpc.js";
import { dismissToast, subscribeToasts, type Toast } from "../../kit/toast-store.js";
import type { ApproveInput, ApproveResult, PushResult } from "../cards/types.js";
import { handleCompletionOutcome, showMergeNotice, showPushNotice } from "./handle-outcome.js";

const input = { slug: "shop", taskId: "c1" };
const newFile: ApproveResult = {
  ok: false,
  blocked: "untrackedFiles",
  message: "New file.",
  files: ["a.ts"],
  workspace: "/card",
};
const openEdits: ApproveResult = {
  ok: false,
  blocked: "checkoutDirty",
  message: "Open edits.",
  base: "main",
  checkout: "/shop",
  files: ["b.ts"],
  clashing: ["b.ts"],
};
const rejected: ApproveResult = { ok: true, push: { state: "rejected", branch: "main" } };

/** Returns a client that gives these answers in order, and the notices that the user sees. */
function open(answers: (ApproveResult | PushResult | Error)[]) {
  let toasts: readonly Toast[] = [];
  const end = subscribeToasts((all) => {
    toasts = all;
  });
  for (const { id } of toasts) dismissToast(id);
  const sent: unknown[] = [];
  const answer = async (given: unknown) => {
    sent.push(given);
    const next = answers.shift();
    if (next instanceof Error) throw next;
    return next;
  };
  const client = {
    approve: async (given: ApproveInput) => {
      const result = await answer(given);
      if (!result || !("ok" in result)) throw new Error("Unexpected call.");
      return result;
    },
    retryPush: async (given: { slug: string; branch: string }) => {
      const result = await answer(given);
      if (!result || !("state" in result)) throw new Error("Unexpected call.");
      return result;
    },
  };
  const shown = () => toasts.map(({ message }) => message);
  const last = () => toasts.at(-1);
  const press = (label: string) =>
    last()
      ?.actions?.find((action) => action.label === label)
      ?.run();
  return { client, sent, shown, last, press, end };
}

describe("handleCompletionOutcome", () => {
  it("adds each decision to the next request, until the card is complete", async () => {
    const onSettled = vi.fn();
    const { client, sent, last, press, end } = open([openEdits, { ok: true, merged: [{ branch: "main" }] }]);
    expect(handleCompletionOutcome(newFile, input, client, onSettled)).toBe(true);
    expect(last()).toMatchObject({ sticky: true, tone: "error" });

    press("Include it and complete");
    await vi.waitFor(() => expect(last()?.message).toContain("Open edits."));
    press("Complete without landing");
    const message = "Card completed. Merged into main.";
    await vi.waitFor(() => expect(last()).toMatchObject({ message, tone: "success" }));
    expect(sent).toEqual([
      { ...input, untracked: "include" },
      { ...input, untracked: "include", dirtyBase: "skip" },
    ]);
    await vi.waitFor(() => expect(onSettled).toHaveBeenCalledTimes(2));
    end();
  });

  it.each<[string, ApproveResult, string, PushResult | Error, string]>([
    ["sent up", rejected, "Fetch and send 'main' up", { state: "pushed", branch: "main" }, "Sent up."],
    [
      "already there",
      rejected,
      "Fetch and send 'main' up",
      { state: "upToDate", branch: "main" },
      "Still could not send 'main' up.",
    ],
    [
      "still behind",
      rejected,
      "Fetch and send 'main' up",
      { state: "rejected", branch: "main", error: "It conflicts in a.ts." },
      "Still could not send 'main' up. It conflicts in a.ts.",
    ],
    [
      "not reached",
      rejected,
      "Fetch and send 'main' up",
      new Error("No route."),
      "Could not send 'main' up: No route.",
    ],
    [
      "refused",
      newFile,
      "Complete without it",
      new Error("Merge conflict."),
      "Failed to complete card: Merge conflict.",
    ],
  ])("reports the result of a follow-up: %s", async (_, result, label, answer, message) => {
    const onSettled = vi.fn();
    const { client, last, press, end } = open([answer]);
    handleCompletionOutcome(result, input, client, onSettled);
    press(label);
    await vi.waitFor(() => expect(last()?.message).toBe(message));
    await vi.waitFor(() => expect(onSettled).toHaveBeenCalledOnce());
    end();
  });
});

it("says where the work was merged, unless there is more to report", async () => {
  const { last, end } = open([]);
  showMergeNotice({ ...rejected, merged: [{ branch: "main" }] }, input);
  showMergeNotice({ ok: true }, input);
  const notice = async (...merged: MergedWork[]) => {
    const before = last();
    showMergeNotice({ ok: true, merged }, input);
    await vi.waitFor(() => expect(last()).not.toBe(before));
    return last()?.message;
  };
  const nothing = { branch: "old", unmoved: "empty" } as const;
  expect([
    await notice({ branch: "main" }, { branch: "dev" }, { branch: "main" }, nothing),
    await notice(nothing),
    await notice(nothing, { branch: "main", unmoved: "known" }),
  ]).toEqual([
    "Merged into main and dev.",
    "Nothing to merge: this card changed no file.",
    "Nothing to merge: all of this card's work is on main already.",
  ]);
  end();
});

it.each([
  ["a remote has the branch, and nobody pushes", "main", true, undefined, "Merged into main, not pushed."],
  [
    "another branch was pushed",
    "main",
    true,
    { state: "pushed", branch: "dev" } as const,
    "Merged into main.",
  ],
  ["no remote has it", "main", null, undefined, "Merged into main."],
  ["another branch is checked out", "dev", true, undefined, "Merged into main."],
])("says where the work was merged if %s", async (_, branch, isSentUp, push, message) => {
  const { last, end } = open([]);
  const status = getQueryKey(rpc.project.gitStatus, { slug: "shop" }, "query");
  queryClient.setQueryData(status, { shape: "single", branch, isSentUp });
  showMergeNotice({ ok: true, merged: [{ branch: "main" }], ...(push && { push }) }, input);
  await vi.waitFor(() => expect(last()).toMatchObject({ message }));
  queryClient.removeQueries({ queryKey: status });
  end();
});

it("reports a merge and its push in one notice", async () => {
  const { shown, end } = open([]);
  const merged: MergedWork[] = [{ branch: "main" }, { branch: "old", unmoved: "empty" }];
  const result: ApproveResult = { ok: true, merged, push: { state: "pushed", branch: "main" } };
  showPushNotice(result, input);
  showMergeNotice(result, input);
  showMergeNotice({ ok: true, merged: [{ branch: "dev" }] }, input);
  await vi.waitFor(() => expect(shown()).toContain("Merged into dev."));
  expect(shown()).toEqual([expect.stringContaining("Pushed 'main' to origin."), "Merged into dev."]);
  end();
});

it("reports a push once, however many cards are completed in a row", () => {
  const { shown, end } = open([]);
  const push = { state: "pushed", branch: "main" } as const;
  for (const taskId of ["c1", "c2"]) showPushNotice({ ok: true, push }, { ...input, taskId });
  showPushNotice({ ok: true, push: { ...push, branch: "dev" } }, input);
  expect(shown()).toEqual([
    expect.stringContaining("Pushed 'main' to origin."),
    expect.stringContaining("Pushed 'dev' to origin."),
  ]);
  end();
});

it("names the merged card, even if it has left its list in the meantime", async () => {
  const { last, end } = open([]);
  const list = getQueryKey(rpc.board.getCards, { slug: "shop" }, "query");
  queryClient.setQueryData(list, [{ id: "c1", title: "Round VAT" }]);
  showMergeNotice({ ok: true, merged: [{ branch: "main" }] }, input);
  queryClient.setQueryData(list, []);
  await vi.waitFor(() => expect(last()).toMatchObject({ message: "Merged into main.", about: "Round VAT" }));
  end();
});
