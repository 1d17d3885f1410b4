/*
 * Checks which addresses `transcriptLinks` finds and their order.
 */
import { expect, it } from "vitest";
import type { Block, Turn } from "../chat/turns.js";
import { transcriptLinks } from "./transcript-links.js";

/**
 * All turns share one id, which is harmless because results are cached by turn object.
 */
const said = (...blocks: (string | Block)[]): Turn => ({
  id: "x",
  role: "assistant",
  blocks: blocks.map((block) => (typeof block === "string" ? { kind: "text", text: block } : block)),
});

it("lists each web address once, starting with those of the newest turn", () => {
  const turns = [
    said("First https://a.test/1, then (https://b.test/x).", "https://a.test/1"),
    said({ kind: "tool", label: "WebFetch: https://tool.test" }, "```\nhttps://code.test\n```"),
    said(
      "**https://c.test/?q=1&r=2** and <https://b.test/x>! javascript:alert(1) https://",
      "http://d.test:80",
    ),
  ];
  expect(transcriptLinks(turns)).toEqual([
    "https://c.test/?q=1&r=2",
    "https://b.test/x",
    "http://d.test:80",
    "https://a.test/1",
  ]);
});
