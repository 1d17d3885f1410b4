/*
 * Checks that `TranscriptReader` publishes only complete conversations, and how it deals with a
 * changed file, closing and failures. A fake server hands out turns in portions from lists that
 * the tests change between reads, while a subscriber records what was published.
 */
import { expect, it, onTestFinished } from "vitest";
import { TranscriptReader } from "./transcript-reader.js";
import type { TranscriptAnswer } from "./turns.js";

/** Reads a conversation from these files. The server returns `portion` turns at a time. */
function follow(files: Record<string, string[]>, first: string, portion = 2) {
  // Shared by the fake server and the test: setting `file` or `refusal` affects the next request,
  // and `asked` and `shown` record what happened.
  const site = { file: first, asked: 0, shown: [] as string[], refusal: "" };
  const reader = new TranscriptReader(async ({ offset, file: seen }): Promise<TranscriptAnswer> => {
    site.asked++;
    if (site.refusal) throw new Error(site.refusal);
    const { file } = site;
    // The first request names no file yet, so it doesn't count as a change. After a change, the
    // answer starts at 0 whatever offset was asked for.
    const isOther = seen !== undefined && seen !== file;
    const from = isOther ? 0 : offset;
    const texts = (files[file] ?? []).slice(from, from + portion);
    return {
      status: "running",
      file,
      reset: isOther,
      offset: from + texts.length,
      turns: texts.map((text) => ({ id: text, role: "user", blocks: [{ kind: "text", text }] })),
    };
  });
  // Subscribed before the reader is opened, so that no published state is missed.
  reader.transcript.subscribe(() => {
    site.shown.push(
      reader.transcript
        .get()
        .turns.map(({ id }) => id)
        .join(" "),
    );
  });
  reader.open(60_000);
  onTestFinished(() => reader.close());
  return { site, reader };
}

it("shows a long conversation once it has reached the end, and adds what comes later", async () => {
  const talk = ["a", "b", "c", "d", "e"];
  const { site, reader } = follow({ talk }, "talk");
  await reader.readToEnd();
  // Five turns arrive as 2, 2 and 1. The set allows repeated notifications, but a partial state
  // such as "a b" would add a second entry.
  expect(new Set(site.shown)).toEqual(new Set(["a b c d e"]));
  const { earlier, isRead } = reader.transcript.get();
  expect([earlier.length, isRead]).toEqual([5, true]);
  talk.push("f");
  await reader.readToEnd();
  expect(site.shown.at(-1)).toBe("a b c d e f");
  // Compares identity, not content: the view memoizes the earlier exchanges on this array, so a
  // new one would make it group them all again.
  expect(reader.transcript.get().earlier).toBe(earlier);
});

it("changes to the new conversation if the old one was cleared, and starts at its beginning", async () => {
  const { site, reader } = follow({ old: ["a", "b", "c"], new: ["x", "y", "z"] }, "old");
  await reader.readToEnd();
  site.file = "new";
  await reader.readToEnd();
  expect(site.shown.at(-1)).toBe("x y z");
  // Exactly two states, "a b c" and "x y z", so neither a mixture nor a half-read new conversation
  // was published.
  expect(new Set(site.shown).size).toBe(2);
});

it("sends no more requests once it is closed", async () => {
  const { site, reader } = follow({ talk: ["a"] }, "talk");
  reader.close();
  await reader.readToEnd();
  // Counted after one read, so that a request already begun by opening doesn't matter.
  const { asked } = site;
  await reader.readToEnd();
  expect(site.shown).toEqual([]);
  expect(site.asked).toBe(asked);
});

it("reports why the conversation can't be read, until it can", async () => {
  const { site, reader } = follow({ talk: ["a"] }, "talk");
  await reader.readToEnd();
  site.refusal = "No access";
  await reader.readToEnd();
  // A failure is added beside the turns already read and doesn't clear them.
  expect(reader.transcript.get()).toMatchObject({ failure: "No access", turns: [{ id: "a" }] });
  site.refusal = "";
  await reader.readToEnd();
  expect(reader.transcript.get().failure).toBeNull();
});
