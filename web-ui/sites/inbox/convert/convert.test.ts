/*
 * Covers the way from a mail thread to a card request: merging settings, building the request, and
 * the contest between the agent's answer and the user's typing. Server calls are answered by a
 * fixture. Readings and drafts live in module-wide stores that aren't reset between tests, so
 * tests use thread ids of their own to stay independent.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { builtinCardDefaults } from "../../../../common/card-defaults.js";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { answerCalls } from "../../../shell/page-server.fixture.js";
import { conversionOf, initialForm, settingsOf, UNREAD_TASK, withProject } from "./convert-form.js";
import { convertDrafts, convertThread, readingOf, readTaskAgain, readTaskAtFirst } from "./convert-thread.js";

afterEach(() => vi.unstubAllGlobals());

/**
 * The project's id "p1" and slug "shop" differ on purpose here: the request's `projectSlug` must
 * carry the id.
 */
const thread: InboxThread = {
  ...{ threadId: "t", messageId: "m", latestMessageId: "m", from: "Ann", subject: "Tax", snippet: "Hi" },
  ...{
    answerTo: "Ann",
    labels: [],
    messageCount: 1,
    participants: [],
    participantEmails: [],
    suggestedSlug: null,
  },
  ...{ unread: true, lastFromMe: false, hasDraft: false },
  project: { id: "p1", slug: "shop", name: "Shop", reason: "", knowsRecipients: true },
};

describe("the request for a new card", () => {
  const form = initialForm(thread, UNREAD_TASK);

  it("makes the agent ask first, whatever the defaults say", () => {
    // The project's defaults allow skipping permissions, and the machine's set the effort. Only
    // the second may reach the request.
    const settings = settingsOf(form, { skipPermissions: true, model: "" }, { effort: "max" });
    // `toEqual` also fails on surplus fields. The empty model, base branch and task must therefore
    // be left out, not sent as empty strings.
    expect(conversionOf(thread, form, settings, "")).toEqual({
      ...{ threadId: "t", messageId: "m", projectSlug: "p1", from: "Ann", subject: "Tax", snippet: "Hi" },
      ...{ effort: "max", isolation: "worktree", autoReview: true, autoCommit: true, skerrow: false },
      dangerouslySkipPermissions: false,
    });
    // The user's own choice for this card is spread last, so it does override the forced false.
    const decided = { ...form, settings: { skipPermissions: true } };
    expect(settingsOf(decided, null, null).skipPermissions).toBe(true);
  });

  it("contains the task, repositories and design that the user chose", () => {
    const chosen = {
      ...form,
      task: " Add it ",
      type: "custom",
      repos: ["web"],
      design: "clients/a",
    } as const;
    // The task is sent without its outer spaces, so " Add it " arrives as "Add it".
    expect(conversionOf(thread, chosen, { ...builtinCardDefaults }, "main")).toMatchObject({
      ...{ actionType: "custom", actionDescription: "Add it", repos: ["web"], dnaRepoPath: "clients/a" },
      ...{ baseRef: "main", model: builtinCardDefaults.model },
    });
  });

  it("keeps nothing that belongs to another project", () => {
    // `withProject` returns only a part of the form. Task and next step aren't in it, so they stay
    // as they are.
    expect(withProject("p2")).toMatchObject({ project: "p2", branch: null, settings: {}, repos: [] });
  });
});

/** Returns the form as the user sees it. */
function formOf(shown: InboxThread) {
  // Puts the typed edits over the initial form, so a discarded edit makes the agent's answer
  // visible again.
  const initial = initialForm(shown, readingOf(shown).get());
  const entry = convertDrafts.entryOf(shown.threadId);
  entry.follow(initial);
  return { ...initial, ...entry.edits.typed };
}

describe("reading the task", () => {
  const answers = {
    "inbox.inferTask": () => ({ inference: { type: "reply", task: "Answer", messageCount: 2 } }),
  };

  it("keeps what the user types in the meantime", async () => {
    answerCalls(answers);
    await readTaskAgain(thread);
    expect(formOf(thread)).toMatchObject({ type: "reply", task: "Answer" });
    expect(readingOf(thread).get()).toMatchObject({ messageCount: 2, isReading: false });
    // Not awaited yet. The call has already noted that no task is typed, so the change on the next
    // line makes its answer unwanted.
    const again = readTaskAgain(thread);
    convertDrafts.entryOf("t").change({ task: "Answer in French" });
    await again;
    expect(formOf(thread).task).toBe("Answer in French");
    // If the user asks for it again, the new task replaces the current one.
    await readTaskAgain(thread);
    // This time "Answer in French" is the same before and after the request, so it is discarded
    // and the answer shows.
    expect(formOf(thread).task).toBe("Answer");
  });

  it("never replaces the user's text by itself", async () => {
    const asked = vi.fn(answers["inbox.inferTask"]);
    answerCalls({ "inbox.inferTask": asked });
    const typed = { ...thread, threadId: "typed" };
    const reading = readTaskAtFirst(typed);
    // Typed after the request was sent but before its answer is handled, which is the moment when
    // text could get lost.
    convertDrafts.entryOf("typed").change({ task: "Mine" });
    await reading;
    expect(formOf(typed).task).toBe("Mine");
    // The thread has a new mail that wasn't read yet, as after a reload.
    const next = { ...typed, latestMessageId: "m2" };
    await readTaskAtFirst(next);
    // The new mail has an empty reading, so only the typed text holds back a second request.
    expect(asked).toHaveBeenCalledTimes(1);
    expect(formOf(next).task).toBe("Mine");
    // Asking explicitly is different: "Mine" didn't change during the request, so it gives way to
    // the answer.
    await readTaskAgain(next);
    expect(formOf(next).task).toBe("Answer");
  });

  it("starts over with the thread's next mail, and with the thread's current project", async () => {
    answerCalls(answers);
    const first = { ...thread, threadId: "grows", project: null };
    await readTaskAgain(first);
    expect(formOf(first)).toMatchObject({ task: "Answer", project: null });
    const next = { ...thread, threadId: "grows", latestMessageId: "m2" };
    // "m2" has a reading of its own that is still empty, and nothing was typed, so the task is
    // empty. The project comes from the thread as it is now.
    expect(formOf(next)).toMatchObject({ task: "", project: "p1" });
  });

  // The cases are a refusal with a reason, one without a reason that gets the fallback text, and a
  // call that fails.
  it.each([
    [() => ({ inference: null, error: "Nothing to read." }), "Nothing to read."],
    [() => ({ inference: null }), "Could not work out what this thread is asking for."],
    [() => Promise.reject(new Error("Too slow")), "Too slow"],
  ])("reports why it failed", async (answer, error) => {
    answerCalls({ "inbox.inferTask": answer });
    // The expected error doubles as the thread id, which gives each case a fresh reading and
    // draft.
    const asked = { ...thread, threadId: error };
    await readTaskAgain(asked);
    expect(readingOf(asked).get()).toMatchObject({ error, task: "", isReading: false });
  });
});

// The same input is sent twice. The first call fails and must leave the typed task in place for
// the second, whose success removes it.
it("deletes the form when the card is created, and keeps it if that fails", async () => {
  const made = { ...thread, threadId: "made" };
  convertDrafts.entryOf("made").change({ task: "Mine" });
  const input = { threadId: "made", projectSlug: "p1", from: "", subject: "", snippet: "" };
  answerCalls({ "inbox.convertToTask": () => Promise.reject(new Error("No columns")) });
  expect(await convertThread(input)).toBeNull();
  expect(formOf(made).task).toBe("Mine");
  answerCalls({ "inbox.convertToTask": () => ({ cardId: "c1", slug: "shop", images: 0 }) });
  expect(await convertThread(input)).toMatchObject({ cardId: "c1", slug: "shop" });
  // No reading was made for this thread, so the form falls back to an empty task.
  expect(formOf(made).task).toBe("");
});
