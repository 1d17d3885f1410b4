/*
 * Tests `readNextPage` against the real query cache, with only the server's list call replaced,
 * for the case that the cached list changes during a request.
 */
import { expect, it, vi } from "vitest";
import type { InboxPage, InboxThread } from "../../../../common/mail/inbox.js";
import { queryClient } from "../../../kit/rpc.js";
import { readNextPage } from "./thread-list.js";
import { noPages, type ThreadPages, withPage } from "./thread-pages.js";

/**
 * `vi.mock` is moved above the imports, so the function that its factory uses must be hoisted too.
 */
const list = vi.hoisted(() => vi.fn<() => Promise<InboxPage>>());
vi.mock("../../../kit/rpc.js", async (original) => ({
  ...(await original<object>()),
  server: { inbox: { list: { query: list } } },
}));

const page = (ids: string, nextPageToken?: string): InboxPage => ({
  threads: [...ids].map((threadId) => ({ threadId }) as InboxThread),
  triage: {},
  nextPageToken,
});

it("skips no thread if the list is read again while more is being loaded", async () => {
  // Must equal the key that thread-list.ts builds for an empty query.
  const key = ["inbox threads", ""];
  const show = (ids: string) => queryClient.setQueryData(key, withPage(noPages(), page(ids, "2"), 2));
  show("ab");
  list.mockImplementationOnce(async () => {
    // The thread "a" was archived in the meantime.
    show("bc");
    return page("d");
  });
  // Answers the repeated request. Appending the first answer to the old list would give a, b, d
  // and lose "c".
  list.mockResolvedValueOnce(page("d"));
  await readNextPage("");
  const threads = queryClient.getQueryData<ThreadPages>(key)?.threads.map(({ threadId }) => threadId);
  expect(threads).toEqual(["b", "c", "d"]);
});
