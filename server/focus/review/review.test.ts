/*
 * Tests the review procedures through the app's caller, with real files in a repository that is
 * created for each test. The tests change those files between calls and check where comments and
 * bookmarks end up, what gets written and which errors the caller sees. The agent's answers are
 * prepared with steerAgent or replaced by mocks. The helpers read the variables that beforeEach
 * sets, so they work only inside a test.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { agentLog, makeRepo, openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { FocusLockedError } from "../errors.js";
import { contentHash } from "../files/read-file.js";

let sandbox: Sandbox;
let ctx: ServerContext;
let folder: string;
let sessionId: string;
let review: ReturnType<typeof createAppCaller>["focus"]["review"];

// CODE is declared further down, which works because the hook runs only after the whole module has
// been evaluated.
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  folder = await makeRepo({ sandbox, files: { "a.ts": CODE, "old.ts": "gone\n" } });
  ctx = createServerContext(defaultConfig());
  review = createAppCaller(ctx).focus.review;
  const store = await ctx.getFocusStore();
  sessionId = (await store.createFrom("", { workingProjectDir: folder })).id;
});

const CODE = "function one() {\n  return null;\n}\n\nfunction two() {\n  go();\n}\n";
const file = (name = "a.ts") => join(folder, name);
const textOf = (name = "a.ts") => readFileSync(file(name), "utf8");
const linesOf = async () =>
  (await review.list({ sessionId })).map((comment) => [comment.startLine, comment.endLine, comment.outdated]);

/** Records a turn in which the agent does `work`. */
async function turn(work: () => void): Promise<number> {
  // The log is opened with only the session's id and folder, so no agent has to run. The files are
  // captured around `work`, and changes made after the turn's end don't belong to it.
  const { log } = await (await ctx.getFocusWorkspace()).recordsOf({
    id: sessionId,
    workingProjectDir: folder,
  });
  const n = await log.begin({ kind: "turn" });
  work();
  await log.end(n);
  return n;
}

it("lets a model review a turn, and places its findings at the lines that the turn changed", async () => {
  // Windows line breaks show that quotes with plain line breaks still match, and that applying a
  // suggestion keeps the file's own line breaks.
  const windows = (text: string) => text.replaceAll("\n", "\r\n");
  writeFileSync(file(), windows(CODE));
  const n = await turn(() => {
    writeFileSync(file(), windows(CODE.replace("  go();\n", "  go();\n  return null;\n")));
    rmSync(file("old.ts"));
  });
  // One of the quoted lines has changed since.
  writeFileSync(file(), `// new\r\n${textOf().replace("two", "three")}`);
  const finding = { path: "a.ts", quote: "  return null;\n", comment: "Never null." };
  // In order: a deleted file, a quote that isn't in the file, a quote that still has the diff's
  // plus sign, and a line that was renamed after the turn. Only the last can't be added, which
  // gives 5 found, 4 added and 1 skipped.
  const others = [
    { ...finding, path: "old.ts", quote: "gone" },
    { ...finding, quote: "not there", suggestion: "wrong" },
    { ...finding, quote: "+  return null;" },
    { ...finding, quote: "function two() {" },
  ];
  // The bracket in the prose comes before the list, so the parser can't simply start at the first
  // one.
  const answer = `items[0] is odd.\n${JSON.stringify([{ ...finding, suggestion: "  return 1;" }, ...others])}`;
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "+  return null;", answer }] });
  expect(await review.reviewTurn({ sessionId, turn: n, model: "opus" })).toEqual({
    found: 5,
    added: 4,
    skipped: 1,
  });
  const [comment, ...more] = await review.list({ sessionId });
  const about = (quoted: string) => `Never null.\n\nThe review quotes ${quoted}`;
  expect(more.map(({ startLine, body, suggestion }) => [startLine, body, suggestion])).toEqual([
    [8, about("old.ts:\ngone"), undefined],
    [8, about("a.ts:\nnot there"), undefined],
    [8, "Never null.", undefined],
  ]);
  expect(comment).toMatchObject({ startLine: 8, endLine: 8, by: "Opus review", status: "pending" });
  const baseHash = contentHash(readFileSync(file()));
  const apply = () => review.applySuggestion({ sessionId, id: comment?.id ?? "", baseHash });
  const { hash } = await apply();
  // Only the line in the second function may change. The equal line in the first function has to
  // stay.
  const isNow = CODE.replace("two", "three").replace("  go();\n", "  go();\n  return 1;\n");
  expect(textOf()).toBe(windows(`// new\n${isNow}`));
  expect(hash).toBe(contentHash(readFileSync(file())));
  // The first call deleted the comment after saving, so a second click finds nothing to apply.
  await expect(apply()).rejects.toMatchObject({ message: "That comment has no suggestion" });
});

// The wording of the reasons matters: the test looks at how each one starts or ends to choose its
// setup. A renamed case can silently test something else.
it.each<[string, string]>([
  ["is not on the timeline", "Turn 5 is not on the timeline"],
  ["still runs", "Turn 1 is still running; review it when it ends"],
  ["deleted files only", "Turn 1 left no changed file to review"],
  ["has a reviewer that fails", "no quota"],
  ["has a reviewer without a model", "No local LLM endpoint is set up for this session"],
])("explains why it can't review a turn that %s", async (reason, message) => {
  const { log } = await (await ctx.getFocusWorkspace()).recordsOf({
    id: sessionId,
    workingProjectDir: folder,
  });
  // Deleting a.ts leaves the turn with no file that still exists, which is refused before a
  // reviewer is asked.
  if (reason === "still runs") await log.begin({ kind: "turn" });
  else await turn(() => (reason.startsWith("deleted") ? rmSync(file()) : writeFileSync(file(), "new")));
  steerAgent(sandbox.agentDir, { printAnswers: [{ exitCode: 1, stdout: "", stderr: "no quota" }] });
  const model = reason.endsWith("model") ? "local" : "haiku";
  const call = review.reviewTurn({ sessionId, turn: reason.startsWith("is not") ? 5 : 1, model });
  await expect(call).rejects.toMatchObject({ code: "BAD_REQUEST", message });
  // A review that fails must not leave some of its comments behind.
  expect(await review.list({ sessionId })).toEqual([]);
});

it("moves comments along with their lines", async () => {
  const add = (more: object) =>
    review.add({ sessionId, path: "./a.ts", startLine: 5, endLine: 6, body: "Why?", ...more });
  const { id } = await add({});
  await expect(add({ endLine: 40 })).rejects.toThrow("Those lines are not in the file");
  await expect(add({ body: " " })).rejects.toThrow("Write a comment or a suggestion");
  await expect(add({ path: "../x" })).rejects.toThrow("Path escapes the working directory");
  await expect(add({ path: "." })).rejects.toThrow("That is the working folder itself");
  writeFileSync(file(), `1\n2\n${CODE}`);
  // Two lines were put on top, so 5 to 6 becomes 7 to 8.
  expect(await linesOf()).toEqual([[7, 8, false]]);
  await review.update({ sessionId, id, suggestion: "x" });
  writeFileSync(file(), "");
  // The lines are gone, so the comment falls back to 5 and 6. These are the stored numbers, not
  // the 7 and 8 that were listed before.
  expect(await linesOf()).toEqual([[5, 6, true]]);
  // This is the hash of the emptied file, so the refusal below comes from the missing lines and
  // not from a file conflict.
  const baseHash = contentHash(Buffer.from(""));
  await expect(review.applySuggestion({ sessionId, id, baseHash })).rejects.toThrow(
    "The commented lines have changed; the suggestion no longer fits",
  );
  // The comment survives the refused attempt. Its body also shows that the update of the
  // suggestion alone left the other field as it was.
  expect(await review.list({ sessionId })).toMatchObject([{ body: "Why?", suggestion: "x" }]);
  await expect(review.update({ sessionId, id: "x", body: "" })).rejects.toMatchObject({
    code: "BAD_REQUEST",
    message: "Review comment not found: x",
  });
});

it("finds bookmarks again if their text occurs only once", async () => {
  const { focus } = createAppCaller(ctx);
  const lines = CODE.split("\n");
  const marked = [5, 7, 4, 6];
  for (const line of marked)
    await focus.toggleBookmark({ sessionId, path: "a.ts", line, text: lines[line - 1] });
  // The text of the last bookmark no longer exists.
  writeFileSync(file(), `1\n2\n${CODE.replace("go()", "stop()")}`);
  const found = await focus.bookmarkLines({ sessionId });
  const { session } = await focus.get({ sessionId });
  expect(session?.bookmarks.map(({ id }) => found[id])).toEqual([7, 7, 4, 6]);
});

it("doesn't apply a suggestion if the file has changed, or if the agent is working on it", async () => {
  const { id } = await review.add({
    sessionId,
    path: "a.ts",
    startLine: 1,
    endLine: 1,
    body: "",
    suggestion: "x",
  });
  const apply = (baseHash: string) => review.applySuggestion({ sessionId, id, baseHash });
  await expect(apply("0".repeat(40))).rejects.toMatchObject({
    cause: { cause: { type: "FILE_CONFLICT", currentHash: contentHash(Buffer.from(CODE)) } },
  });
  const workspace = await ctx.getFocusWorkspace();
  vi.spyOn(workspace, "assertFileWritable").mockRejectedValue(new FocusLockedError("a.ts"));
  // The hash is right this time, so only the mocked lock can cause the refusal.
  await expect(apply(contentHash(Buffer.from(CODE)))).rejects.toMatchObject({ code: "CONFLICT" });
  // Both refusals must leave the file unchanged and keep the comment.
  expect([textOf(), (await linesOf()).length]).toEqual([CODE, 1]);
});

it("sends the agent one message, however often the user clicks", async () => {
  for (const startLine of [1, 2, 3])
    await review.add({ sessionId, path: "a.ts", startLine, endLine: startLine, body: `No. ${startLine}` });
  const manager = await ctx.getFocusManager();
  const texts: string[] = [];
  // The delay keeps the first message under way while the second click is handled, so the two
  // calls really overlap.
  vi.spyOn(manager, "injectText").mockImplementation(async (_, text) => {
    texts.push(text);
    await new Promise((resolve) => setTimeout(resolve, 50));
  });
  const send = () => review.send({ sessionId, target: { kind: "main" } });
  const answers = await Promise.allSettled([send(), send()]);
  // Either click may be handled first.
  answers.sort((one, two) => one.status.localeCompare(two.status));
  // After sorting, "fulfilled" comes before "rejected". One call claimed all three comments, and
  // the other found none left.
  expect(answers).toMatchObject([
    { value: { sent: 3 } },
    { reason: { code: "BAD_REQUEST", message: "No comments to send" } },
  ]);
  expect(texts).toHaveLength(1);
  expect(texts[0]).toContain("Review of your changes (3 comments):\n\n1. a.ts:1\n   No. 1");
  // The comments are now marked as sent, so without ids there is nothing to pick.
  await expect(send()).rejects.toThrow("No comments to send");
  await review.clearSent({ sessionId });
  expect(await review.list({ sessionId })).toEqual([]);
  expect(agentLog(sandbox.agentDir)).toEqual([]);
});

it("keeps comments as unsent if the agent didn't get them", async () => {
  await review.add({ sessionId, path: "a.ts", startLine: 1, endLine: 1, body: "x" });
  const send = review.send({ sessionId, target: { kind: "main" } });
  await expect(send).rejects.toMatchObject({ code: "BAD_REQUEST", message: "Session is not running" });
  // Delivery fails before the comments are marked as sent, so the user can send them again.
  expect(await review.list({ sessionId })).toMatchObject([{ status: "pending" }]);
});
