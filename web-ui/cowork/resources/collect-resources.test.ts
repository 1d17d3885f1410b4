/*
 * Checks which resources `collectResources` derives from items, with their labels, and how each
 * one can be opened. Items are built with `readItem` from a small record, and each test overrides
 * only the fields it is about. The expected arrays also fix the order: drafts, sources, cards,
 * then exports.
 */
import { expect, it } from "vitest";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import { readItem } from "../../../common/records/cowork-items.js";
import { collectResources } from "./collect-resources.js";

const item = (more: Partial<CoworkerItem>) =>
  readItem({
    id: "i",
    type: "research",
    title: "Rivals",
    input: null,
    status: "ready",
    createdAt: "",
    updatedAt: "",
    ...more,
  });

it("collects what an item has made or links to", () => {
  // The Google Doc and the entry without a kind yield no resource. The Markdown export has no
  // `ref`, so its label is made from its kind.
  const links = {
    gmailDraftId: "d1",
    boardCardId: "c1",
    exports: [{ kind: "docx", ref: "a.docx" }, { kind: "gdoc", ref: "x" }, { kind: "markdown" }, {}],
  };
  // Only entries 0 and 3 have a usable address. The skipped ones still count, so the second source
  // found has the id "i:source:3", not "i:source:1".
  const output = {
    body: "Text",
    sources: [{ url: "https://a.de", title: "A" }, { url: "" }, { url: 4 }, { url: "https://b.de" }, null],
  };
  // The list shows an icon already, so it leaves out the title's emoji.
  const title = "🛠 Rivals";
  // The archived item has the same id and content, so if it weren't skipped, each row would appear
  // twice.
  const found = collectResources([item({ title, links, output }), item({ archived: true, links, output })]);
  expect(found.map(({ id, label, href, exportKind }) => [id, label, href ?? exportKind])).toEqual([
    ["i:draft", "Rivals", "https://mail.google.com/mail/u/0/#drafts?compose=d1"],
    ["i:source:0", "A", "https://a.de"],
    ["i:source:3", "https://b.de", "https://b.de"],
    ["i:card", "Rivals", undefined],
    ["i:export:0", "a.docx", "docx"],
    ["i:export:2", "markdown export", "markdown"],
  ]);
});

it("links to Word files among the files of a run, but not to files elsewhere", () => {
  // The first two paths differ in their separators, and both must yield the name "plan.docx". The
  // third is not among a run's files, so it gets a label but no `file`.
  const exports = ["/w/1/output/plan.docx", "C:\\w\\output\\plan.docx", "/data/exports/old.docx"];
  const links = {
    ...{ boardProjectSlug: "p", boardCardId: "c" },
    exports: exports.map((ref) => ({ kind: "docx", ref })),
  };
  const found = collectResources([item({ links })]).filter(({ kind }) => kind === "export");
  const card = { slug: "p", cardId: "c" };
  expect(found.map(({ label, file }) => [label, file])).toEqual([
    ["plan.docx", { card, path: exports[0], name: "plan.docx" }],
    ["plan.docx", { card, path: exports[1], name: "plan.docx" }],
    ["old.docx", undefined],
  ]);
});

it("names resources without a title, and offers no export that would be empty", () => {
  // The output has a title and findings but no text to write out, so `exportDraft` returns null
  // and the Word export gets no `exportKind`.
  const links = { gmailDraftId: "d1", boardCardId: "c1", exports: [{ kind: "docx", ref: "a.docx" }] };
  const found = collectResources([item({ title: "", links, output: { title: "T", findings: [1] } })]);
  expect(found.map(({ label, exportKind }) => [label, exportKind])).toEqual([
    ["Gmail draft", undefined],
    ["Dev request", undefined],
    ["a.docx", undefined],
  ]);
});
