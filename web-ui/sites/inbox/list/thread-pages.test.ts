/*
 * Tests the pure functions that join pages, choose page sizes and hide threads. Each letter of a
 * string stands for one thread, which keeps lists short to write and compare.
 */
import { expect, it } from "vitest";
import type { InboxPage, InboxThread } from "../../../../common/mail/inbox.js";
import { nextPageSize, nextStep, noPages, shownThreads, withPage } from "./thread-pages.js";

const page = (ids: string, cursor?: string): InboxPage => ({
  threads: [...ids].map((threadId) => ({ threadId }) as InboxThread),
  triage: { [ids]: {} },
  nextPageToken: cursor,
});
const idsOf = (threads: readonly InboxThread[]) => threads.map(({ threadId }) => threadId).join("");

it("joins pages, and keeps a thread's position if a new mail has moved it to the next page", () => {
  // "c" is on both pages, and its second copy is dropped. `asked` still grows by 50 twice, as it
  // counts requested threads.
  const pages = withPage(withPage(noPages(), page("abc", "2"), 50), page("cd"), 50);
  expect(idsOf(pages.threads)).toBe("abcd");
  expect(pages).toMatchObject({ cursor: undefined, asked: 100, triage: { abc: {}, cd: {} } });
});

it("reads many threads again in few large pages", () => {
  let pages = noPages();
  const sizes: number[] = [];
  while (pages.asked < 520) {
    sizes.push(nextPageSize(pages, 520));
    pages = withPage(pages, page("", "more"), sizes.at(-1) ?? 0);
  }
  // After five pages 500 threads are requested. The remaining 20 are raised to the minimum of 50.
  expect(sizes).toEqual([100, 100, 100, 100, 100, 50]);
  expect(nextPageSize(noPages(), 0)).toBe(50);
});

it("shows a hidden thread again only if the list was read later", () => {
  // The order of calls matters: `noPages` takes its number before `nextStep` hides "a", and the
  // later `noPages` gets a higher one.
  const before = withPage(noPages(), page("ab"), 50);
  const hidden = { a: nextStep() };
  expect(idsOf(shownThreads(before, hidden))).toBe("b");
  expect(idsOf(shownThreads(withPage(noPages(), page("ab"), 50), hidden))).toBe("ab");
});
