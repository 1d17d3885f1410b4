/*
 * Checks which kind `readItem` gives to stored items, and that it leaves items alone that fit no
 * kind. Several cases share a type and differ only in their input, so they also guard the order in
 * which kinds are tried.
 */
import { expect, it } from "vitest";
import type { CoworkerItem } from "./cowork.js";
import { readItem } from "./cowork-items.js";

/**
 * The base is a chat with a null input, which matches no kind until a case adds a request.
 */
const stored = (part: Partial<CoworkerItem>): CoworkerItem => ({
  ...{ id: "1", type: "chat", title: "A", input: null, status: "done", createdAt: "", updatedAt: "" },
  ...part,
});

it.each<[string, Partial<CoworkerItem>, object]>([
  ["a chat", { input: { prompt: "Hi" } }, { kind: "chat", input: { prompt: "Hi" } }],
  ["a chip's run", { input: { chipId: "plan", prompt: 4, own: 1 } }, { kind: "chip-run", input: { own: 1 } }],
  ["the making of a chip", { input: { chipId: "build-your-own" } }, { kind: "chip-builder" }],
  [
    "a chat of long ago",
    { input: { messages: [{ role: "user", content: "Hi" }, null] } },
    { kind: "old-chat", input: { messages: [{ role: "user", content: "Hi" }, {}] } },
  ],
  ["a search review", { type: "marketing", input: { url: "a.example" } }, { kind: "search-review" }],
  ["a text", { type: "marketing", input: { brief: "Write" } }, { kind: "document" }],
  [
    "an audit in Google Ads",
    { type: "ads-plan", input: { accountId: "1" }, output: { findings: [] } },
    { kind: "document", output: { findings: [] } },
  ],
  ["a proposal", { type: "marketing-plan", input: {} }, { kind: "proposal-intake" }],
  ["a plan", { type: "marketing-plan", input: { businessName: "B" } }, { kind: "marketing-plan" }],
  [
    "damaged links",
    JSON.parse('{"links":{"boardCardId":4,"own":1,"exports":[null]}}'),
    { links: { own: 1 } },
  ],
])("recognises %s", (_, part, expected) => {
  // Compares only the listed fields, so values that couldn't be read, such as the chip run's
  // `prompt: 4`, may come back as undefined.
  expect(readItem(stored(part))).toMatchObject(expected);
});

// Each case fails at a different step: the input, the type, then the output.
it.each<[string, Partial<CoworkerItem>]>([
  ["no request", {}],
  ["a type of a later build", { type: "hologram", input: { prompt: "Hi" } }],
  ["a result in another form", { type: "research", input: {}, output: "Text" }],
])("returns an item with %s unchanged", (_, part) => {
  // An added `kind` would make this comparison fail.
  expect(readItem(stored(part))).toEqual(stored(part));
});
