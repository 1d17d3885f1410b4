/*
 * Tests how a payload is read from streams that end, stay open or deliver late, and how a tool
 * call is reduced to one short line. The streams live in memory, and short idle times keep the
 * waiting brief.
 */
import { PassThrough } from "node:stream";
import { expect, it } from "vitest";
import { readHookPayload, toolInputText } from "./payload.js";

function streamOf(...chunks: string[]): PassThrough {
  const stream = new PassThrough();
  for (const chunk of chunks) stream.write(chunk);
  return stream;
}

// The limit below is 100 bytes. The JSON around the value takes 8, so 92 letters just fit and 93
// are one too many.
it.each([
  ["an object in pieces", ['{"prompt":"日', '本"}'], { prompt: "日本" }],
  ["a list", ["[1]"], null],
  ["nothing", [], null],
  ["no JSON", ["{"], null],
  ["as much as may be", [`{"a":"${"x".repeat(92)}"}`], { a: "x".repeat(92) }],
  ["more than that", [`{"a":"${"x".repeat(93)}"}`], null],
])("reads %s, even if the input is never closed", async (_, chunks, expected) => {
  const options = { idleMs: 20, maxBytes: 100 };
  expect(await readHookPayload(streamOf(...chunks).end(), options)).toEqual(expected);
  const open = streamOf(...chunks);
  expect(await readHookPayload(open, options)).toEqual(expected);
  // The reader has already settled. An error event without a listener would be thrown, so this
  // also checks that the reader leaves one attached.
  open.destroy(new Error("late"));
});

it("doesn't mistake a busy machine for a silent input", async () => {
  const stream = streamOf();
  const payload = readHookPayload(stream, { idleMs: 5 });
  setImmediate(() => stream.write('{"background_tasks":[]}'));
  // Blocks the event loop for 20 ms, so the 5 ms timer is overdue before the queued write can run.
  // The payload arrives only because the reader looks again after its timer fires.
  for (const end = Date.now() + 20; Date.now() < end; );
  expect(await payload).toEqual({ background_tasks: [] });
});

// In the Write row, the number is skipped because only strings count, and the path is cut to 199
// characters plus the ellipsis, 200 in all.
it.each([
  ["Bash", { description: "Runs the tests", command: "npm test \\\n  --silent" }, "npm test \\ --silent"],
  ["Edit", { file_path: "/a/b.ts", old_string: "x" }, "/a/b.ts"],
  ["Write", { content: 5, file_path: "x".repeat(300) }, `${"x".repeat(199)}…`],
  ["TodoWrite", { todos: [] }, undefined],
  ["Other", "text", undefined],
])("describes in a few words what %s works on", (tool_name, tool_input, expected) => {
  expect(toolInputText({ tool_name, tool_input })).toBe(expected);
});
