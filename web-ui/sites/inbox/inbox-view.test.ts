/*
 * Checks the pure functions behind the inbox: search queries, views, grouping, labels, selection,
 * action targets, draft links and dates. Small builders make threads and projects with neutral
 * values, so each test names just the properties that matter to it. Nothing is rendered or
 * requested; the functions get plain data and their results are compared directly.
 */
import { describe, expect, it } from "vitest";
import type { InboxThread } from "../../../common/mail/inbox.js";
import {
  actionTargets,
  draftUrlOf,
  groupThreads,
  isInView,
  labelIdsOf,
  NO_SELECTION,
  newerThread,
  projectCounts,
  searchQuery,
  select,
} from "./inbox-view.js";
import { formatMailDate } from "./mail-date.js";

/**
 * Derives the name from the slug, so "shop" is expected as "SHOP" where names are compared.
 */
const projectOf = (slug: string) => ({
  id: slug,
  slug,
  name: slug.toUpperCase(),
  reason: "",
  knowsRecipients: true,
});

/**
 * By default a thread is read, has no project or draft and was last written by somebody else. The
 * overrides are spread last, so they win.
 */
const thread = (threadId: string, more: Partial<InboxThread> = {}): InboxThread => ({
  threadId,
  messageId: threadId,
  latestMessageId: threadId,
  from: "",
  answerTo: "",
  subject: "",
  snippet: "",
  labels: ["INBOX"],
  messageCount: 1,
  participants: [],
  participantEmails: [],
  unread: false,
  lastFromMe: false,
  hasDraft: false,
  project: null,
  suggestedSlug: null,
  ...more,
});

// A search of only spaces counts as none and is limited to the inbox, while a real search drops
// that limit. The unread view adds its own condition in both cases; the other views tried here add
// nothing.
it.each([
  ["unread", " ", "is:unread in:inbox"],
  ["unread", " from:ann ", "is:unread from:ann"],
  ["needs-reply", "", "in:inbox"],
  ["needs-reply", "from:ann", "from:ann"],
  [{ project: "shop" }, "", "in:inbox"],
] as const)("in the view %j, turns the search %j into %j", (view, search, query) => {
  expect(searchQuery(view, search)).toBe(query);
});

it("shows the right threads in each view", () => {
  // The id "constructor" is deliberate: every plain object inherits a property of that name, so a
  // careless lookup in triage would find something for this thread. It has no entry and must not
  // appear among those with a card.
  const threads = [
    thread("unread", { unread: true, lastFromMe: true, project: projectOf("shop") }),
    thread("drafted", { hasDraft: true, lastFromMe: true, project: projectOf("shop") }),
    thread("constructor"),
    thread("made", { lastFromMe: true, project: projectOf("site") }),
  ];
  // Either a linked card or the converted flag is enough for the view with cards.
  const triage = { made: { converted: true }, drafted: { card: { slug: "shop", cardId: "c", title: "" } } };
  const idsIn = (view: Parameters<typeof isInView>[1]) =>
    threads.filter((each) => isInView(each, view, triage)).map(({ threadId }) => threadId);
  expect(idsIn("unread")).toEqual(["unread"]);
  // The unread and the made thread are missing because the user wrote last in both, so they don't
  // wait for an answer.
  expect(idsIn("needs-reply")).toEqual(["constructor"]);
  expect(idsIn("drafted")).toEqual(["drafted"]);
  expect(idsIn("with-card")).toEqual(["drafted", "made"]);
  expect(idsIn("needs-project")).toEqual(["constructor"]);
  expect(idsIn({ project: "shop" })).toEqual(["unread", "drafted"]);
  expect(projectCounts(threads).map(({ name, count }) => [name, count])).toEqual([
    ["SHOP", 2],
    ["SITE", 1],
  ]);
});

it("groups threads by project, the one with the newest mail first", () => {
  // Without a slug, the thread has no project and ends up in the group "__none".
  const at = (receivedAt: string, slug?: string) => ({ receivedAt, project: slug ? projectOf(slug) : null });
  // Threads 1 and 5 have times that can't be parsed. Their groups must come last, in the order of
  // the list, instead of upsetting the sorting.
  const groups = groupThreads([
    thread("1", at("nonsense", "old")),
    thread("2", at("2026-01-01T10:00:00Z", "shop")),
    thread("3", { ...at("2026-01-03T10:00:00Z"), unread: true }),
    thread("4", at("2026-01-04T10:00:00Z", "shop")),
    thread("5", at("", "older")),
  ]);
  // The shop group leads because of thread 4 from January 4, ahead of January 3 without a project.
  // Within the group the given order stays, so 2 comes before 4 although it is older. The middle
  // value counts unread threads.
  expect(
    groups.map(({ key, unread, threads }) => [key, unread, threads.map((each) => each.threadId).join()]),
  ).toEqual([
    ["shop", 0, "2,4"],
    ["__none", 1, "3"],
    ["old", 0, "1"],
    ["older", 0, "5"],
  ]);
});

it("offers all labels except those that most threads have", () => {
  // INBOX and UNREAD are left out, b is offered once although both threads have it, and the result
  // is sorted although b comes first in the input.
  const threads = [thread("1", { labels: ["INBOX", "b"] }), thread("2", { labels: ["UNREAD", "a", "b"] })];
  expect(labelIdsOf(threads)).toEqual(["a", "b"]);
});

describe("selecting threads", () => {
  // Plays a series of clicks, starting without a selection, and returns the ticked ids as one
  // string. The ids are sorted because a set keeps the order in which they were added.
  const tick = (visible: readonly string[], ...clicks: (readonly [string, "shift"?])[]) => {
    const last = clicks.reduce(
      (selection, [id, shift]) => select(selection, id, { isRange: shift === "shift", visible }),
      NO_SELECTION,
    );
    return [...last.ids].sort().join("");
  };
  // In the first case the second click on a unticks it, which leaves c. In the second, Shift works
  // upwards from c to a and then extends to d, without unticking anything.
  it.each([
    ["one after the other", ["a", "b", "c"], [["a"], ["c"], ["a"]], "c"],
    [
      "with Shift all between, in either direction",
      ["a", "b", "c", "d"],
      [["c"], ["a", "shift"], ["d", "shift"]],
      "abcd",
    ],
    ["with Shift and nothing ticked before", ["a", "b"], [["b", "shift"]], "b"],
  ] as const)("selects %s", (_, visible, clicks, expected) => {
    expect(tick(visible, ...clicks)).toBe(expected);
  });

  it("selects only the clicked thread if the last one's group is collapsed", () => {
    // The first click sets a as the start of a range, but a is no longer visible at the second
    // one. A range can't be measured then, so c is added alone and a stays ticked.
    const first = select(NO_SELECTION, "a", { isRange: false, visible: ["a", "b", "c"] });
    expect([...select(first, "c", { isRange: true, visible: ["b", "c"] }).ids]).toEqual(["a", "c"]);
  });

  it("applies actions to the selected threads, or else to the open one", () => {
    const [one, two, three] = [thread("1"), thread("2"), thread("3")];
    const targets = (ids: string[], active?: InboxThread) =>
      actionTargets([one, two, three], new Set(ids), active).map(({ threadId }) => threadId);
    // The targets follow the order of the list, not that of the ticks, and the open thread is
    // ignored while others are ticked.
    expect(targets(["3", "1"], two)).toEqual(["1", "3"]);
    expect(targets([], two)).toEqual(["2"]);
    // The selected thread no longer exists.
    expect(targets(["gone"], two)).toEqual(["2"]);
    // With nothing ticked and nothing open, the result is an empty list, not undefined.
    expect(targets([])).toEqual([]);
  });
});

// The list and the reader are loaded separately, so either can be behind. The last check makes
// sure that a ticked thread that is also open is replaced by the open version, with m2 instead of
// m1.
it("uses the newest mail that the list or the reader knows", () => {
  const row = (latestMessageId: string) => thread("t", { latestMessageId });
  // Builds a conversation as the reader has it, whose thread names the last of the given messages
  // as its newest.
  const read = (...ids: string[]) => ({
    thread: row(ids.at(-1) ?? ""),
    messages: ids.map((messageId) => ({ messageId })),
  });
  const newest = (listed: string, of?: Parameters<typeof newerThread>[1]) =>
    newerThread(row(listed), of).latestMessageId;
  expect(newest("m1", read("m1", "m2"))).toBe("m2");
  // The list knows a mail that the reader hasn't loaded yet.
  expect(newest("m3", read("m1", "m2"))).toBe("m3");
  // Without a conversation, or with an empty one, the row from the list is kept.
  expect(newest("m1")).toBe("m1");
  expect(newest("m1", { thread: null, messages: [] })).toBe("m1");
  // Also if the open thread is selected.
  expect(actionTargets([row("m1")], new Set(["t"]), row("m2"))).toEqual([row("m2")]);
});

it("links to the thread's draft, or to the thread if the draft was started in Gmail", () => {
  const drafted = thread("t", { hasDraft: true, draftMessageIds: ["d1", "d2"] });
  // Only the message of the first answer is among the thread's current drafts. The second one
  // belongs to a message that is no longer a draft there.
  const [mine, sent] = [
    { draftId: "one", messageId: "d1" },
    { draftId: "two", messageId: "old" },
  ];
  expect(draftUrlOf(drafted, { answers: [mine, sent] })).toMatch(/compose=one$/);
  // An answer that doesn't match a current draft is no reason to link to it, so the link leads to
  // the thread.
  expect(draftUrlOf(drafted, { answers: [sent] })).toMatch(/inbox\/t$/);
  // hasDraft decides first: without it there is no link, even if an answer is known.
  expect(draftUrlOf(thread("t"), { answers: [mine] })).toBeNull();
});

describe("a mail's date", () => {
  // Half past midnight shows that calendar days count, not hours: 23:50 is just 40 minutes earlier
  // but already "Yesterday". All times are built as local ones, so the test doesn't depend on the
  // time zone. The last case is later than now, yet on the same day, so it gets a time.
  const now = new Date(2026, 0, 2, 0, 30);
  it.each([
    [new Date(2026, 0, 2, 0, 10), /^12:10\sAM$/],
    [new Date(2026, 0, 1, 23, 50), /^Yesterday$/],
    [new Date(2025, 11, 31, 23, 50), /^Dec 31, 2025$/],
    [new Date(2026, 0, 2, 9, 5), /^9:05\sAM$/],
  ])("of %s is short", (at, text) => {
    // The patterns use \s because the space before AM may be a narrow no-break one, depending on
    // the runtime's locale data.
    expect(formatMailDate(at.toISOString(), now)).toMatch(text);
  });

  // A missing or unreadable time gives an empty text instead of "Invalid Date" or an exception.
  it.each([undefined, "", "soon"])("is empty for %j", (time) => expect(formatMailDate(time, now)).toBe(""));
});
