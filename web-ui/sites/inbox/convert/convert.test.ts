import { afterEach, describe, expect, it, vi } from "vitest";
import { builtinCardDefaults } from "../../../../common/card-defaults.js";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { answerCalls } from "../../../shell/page-server.fixture.js";
import { branchOf, conversionOf, emptyForm, settingsOf, withProject } from "./convert-form.js";
import { convertThread, openForm, readTask } from "./convert-thread.js";

afterEach(() => vi.unstubAllGlobals());

const thread: InboxThread = {
  ...{ threadId: "t", messageId: "m", latestMessageId: "m", from: "Ann", subject: "Tax", snippet: "Hi" },
  ...{ labels: [], messageCount: 1, participants: [], participantEmails: [], suggestedSlug: null },
  ...{ unread: true, lastFromMe: false, hasDraft: false },
  project: { id: "p1", slug: "shop", name: "Shop", reason: "", knowsSender: true },
};

describe("what is sent for a card", () => {
  const form = emptyForm(thread);

  it("lets its agent ask first, whatever the defaults say", () => {
    const settings = settingsOf(form, { skipPermissions: true, model: "" }, { effort: "max" });
    expect(conversionOf(thread, form, settings, "")).toEqual({
      ...{ threadId: "t", messageId: "m", projectSlug: "p1", from: "Ann", subject: "Tax", snippet: "Hi" },
      ...{ effort: "max", isolation: "worktree", autoReview: true, autoCommit: true, skerrow: false },
      dangerouslySkipPermissions: false,
    });
    const decided = { ...form, settings: { skipPermissions: true } };
    expect(settingsOf(decided, null, null).skipPermissions).toBe(true);
  });

  it("names the task, the place and the design that somebody chose", () => {
    const chosen = {
      ...form,
      task: " Add it ",
      type: "custom",
      repos: ["web"],
      design: "clients/a",
    } as const;
    expect(conversionOf(thread, chosen, { ...builtinCardDefaults }, "main")).toMatchObject({
      ...{ actionType: "custom", actionDescription: "Add it", repos: ["web"], dnaRepoPath: "clients/a" },
      ...{ baseRef: "main", model: builtinCardDefaults.model },
    });
  });

  it("starts from the project's own branch, then from the current one", () => {
    const own = { ...builtinCardDefaults, baseRef: "develop" };
    expect(branchOf(form, own, "main")).toBe("develop");
    expect(branchOf(form, builtinCardDefaults, "main")).toBe("main");
    expect(branchOf({ ...form, branch: "fix" }, own, "main")).toBe("fix");
    expect(withProject("p2")).toMatchObject({ project: "p2", branch: null, settings: {}, repos: [] });
  });
});

describe("reading the task", () => {
  it("leaves alone what somebody types meanwhile", async () => {
    const answers = [() => ({ type: "reply", task: "Answer", messageCount: 2 })];
    answerCalls({ "inbox.inferTask": () => ({ inference: answers[0]?.() }) });
    const form = openForm(thread);
    await readTask(form, thread);
    expect(form.get()).toMatchObject({ type: "reply", task: "Answer", messageCount: 2, isReading: false });
    const again = readTask(form, thread);
    form.change({ task: "Answer in French" });
    await again;
    expect(form.get().task).toBe("Answer in French");
    // Closed and opened again.
    expect(openForm(thread)).toBe(form);
  });

  it.each([
    [() => ({ inference: null, error: "Nothing to read." }), "Nothing to read."],
    [() => ({ inference: null }), "Could not work out what this thread is asking for."],
    [() => Promise.reject(new Error("Too slow")), "Too slow"],
  ])("tells why it can't", async (answer, error) => {
    answerCalls({ "inbox.inferTask": answer });
    const form = openForm({ ...thread, threadId: error });
    await readTask(form, thread);
    expect(form.get()).toMatchObject({ readError: error, task: "", isReading: false });
  });
});

it("forgets the form with its card, and keeps it when there is none", async () => {
  const form = openForm({ ...thread, threadId: "made" });
  const input = { threadId: "made", projectSlug: "p1", from: "", subject: "", snippet: "" };
  answerCalls({ "inbox.convertToTask": () => Promise.reject(new Error("No columns")) });
  expect(await convertThread(input)).toBeNull();
  expect(openForm({ ...thread, threadId: "made" })).toBe(form);
  answerCalls({ "inbox.convertToTask": () => ({ cardId: "c1", slug: "shop", images: 0 }) });
  expect(await convertThread(input)).toMatchObject({ cardId: "c1", slug: "shop" });
  expect(openForm({ ...thread, threadId: "made" })).not.toBe(form);
});
