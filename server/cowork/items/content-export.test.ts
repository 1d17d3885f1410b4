/*
 * Exports drafts and stored results through a real server context in a sandbox, then decodes the
 * base64 to check the actual file contents. The cases cover the file name, the text, the Word
 * file's author and what is noted on the item. They also separate the two sources of text: a draft
 * passed by the caller and the result stored on the item.
 */
import { strFromU8, unzipSync } from "fflate";
import { beforeEach, expect, it } from "vitest";
import { NEUTRAL_BRAND } from "../../../common/org-brand.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { docxText } from "../../lib/documents/document-text.js";
import { clearCurrentBrand, setCurrentBrand } from "../../store/brand/current-brand.js";
import { exportContent, pastResultDocx } from "./content-export.js";

let ctx: ReturnType<typeof createServerContext>;
beforeEach(() => {
  openSandbox({ apply: true });
  // The current brand isn't part of the context, so a name set by one test would otherwise still
  // apply in the next.
  clearCurrentBrand();
  ctx = createServerContext(defaultConfig());
});

it("exports a result as a file, and leaves the result unchanged", async () => {
  const items = await ctx.getCoworkerStore();
  const { id } = await items.create({ type: "ads", title: "Audit", input: {} });
  const output = { title: "Audit", body: "All is well", findings: [1, 2] };
  await items.update(id, { status: "ready", output });
  const draft = { title: "Audit: äöü", body: "All is well" };
  const file = await exportContent(ctx, { id, kind: "docx", draft });
  expect(file.filename).toBe("audit-äöü.docx");
  expect(await docxText(Buffer.from(file.base64, "base64"))).toContain("All is well");
  // The draft's title appears in the noted file name, while `output` keeps the stored title.
  expect(await items.get(id)).toMatchObject({
    status: "exported",
    output,
    links: { exports: [{ kind: "docx", ref: "audit-äöü.docx" }] },
  });
  // Uses the stored title "Audit", not the draft's "Audit: äöü".
  expect((await pastResultDocx(ctx, { id })).filename).toBe("audit.docx");
});

it.each([
  ["", undefined],
  ["North & <Light>", "North &amp; &lt;Light&gt;"],
])("names the organization %j as the author of a Word file", async (companyName, author) => {
  setCurrentBrand({ ...NEUTRAL_BRAND, companyName });
  const { id } = await (await ctx.getCoworkerStore()).create({ type: "chat", title: "x", input: {} });
  const { base64 } = await exportContent(ctx, { id, kind: "docx", draft: { title: "Offer" } });
  const bytes = Buffer.from(base64, "base64");
  // A Word file is a zip archive, and this entry holds its properties, including the author.
  const facts = strFromU8(unzipSync(bytes)["docProps/core.xml"] ?? expect.fail());
  expect(facts).not.toContain("Un-named");
  // Without a company name there must be no author at all. An empty pair of tags would give ""
  // here instead of undefined.
  expect(/<dc:creator>(.*)<\/dc:creator>/.exec(facts)?.[1]).toBe(author);
  expect(await docxText(bytes)).toBe("Offer");
});

it.each([
  [{ title: "???", body: "" }, "content.md", ""],
  [{ title: "Plan", description: "Short" }, "plan.md", "# Plan\n\nShort"],
])("writes %j as Markdown", async (draft, filename, text) => {
  const { id } = await (await ctx.getCoworkerStore()).create({ type: "chat", title: "x", input: {} });
  const file = await exportContent(ctx, { id, kind: "markdown", draft });
  expect([file.filename, Buffer.from(file.base64, "base64").toString()]).toEqual([filename, text]);
  // The export above didn't store its draft as a result, so the item still has no text.
  await expect(pastResultDocx(ctx, { id })).rejects.toThrow("This result has no text to put in a document.");
});
