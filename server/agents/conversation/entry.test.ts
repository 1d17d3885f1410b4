/*
 * Checks that cutting pictures out of a long line before parsing leaves its texts and tool call
 * intact and in order.
 */
import { expect, it } from "vitest";
import { parseEntry } from "./entry.js";

it("reads the text of a very long line, without its pictures", () => {
  const picture = { type: "image", source: { type: "base64", data: "A".repeat(200_000) } };
  // Serialized, the first quote after this input's own `"data":"` is escaped, which tells
  // `parseEntry` to keep the value as ordinary text.
  const data = `She said: "data":"none" ${"x".repeat(120_000)}`;
  const call = { type: "tool_use", name: "Write", input: { data, file_path: "/a" } };
  const content = [{ type: "text", text: "Look" }, picture, picture, call, { type: "text", text: "here" }];
  const entry = parseEntry(JSON.stringify({ type: "assistant", message: { content } }));
  expect(entry?.parts).toEqual([
    { kind: "text", text: "Look" },
    { kind: "tool", name: "Write", input: { data, file_path: "/a" } },
    { kind: "text", text: "here" },
  ]);
});
