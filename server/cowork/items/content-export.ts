/*
 * Turns text into a downloadable file, encoded as base64, from one of two sources. An export takes
 * the caller's draft, builds Markdown or Word and then notes the file on the item. The other path
 * reads the text already stored on an item, builds Word and notes nothing. Both check that the
 * item exists before building.
 */
import { writtenText } from "../../../common/cowork/written-text.js";
import { fileNameOf } from "../../../common/file-name.js";
import { buildWordDocument, WORD_TYPE } from "../../lib/documents/word-document.js";
import { RpcError } from "../../lib/rpc-error.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import type { CoworkContext } from "../context.js";
import { noteWentOut } from "./went-out.js";

type Context = Pick<CoworkContext, "getCoworkerStore">;

export interface ContentDraft {
  title: string;
  body?: string | undefined;
  description?: string | undefined;
}

export interface ExportedFile {
  filename: string;
  mime: string;
  base64: string;
}

/**
 * Falls back to "content" if the title has no usable characters: "???" with "md" gives
 * "content.md".
 */
const fileName = (title: string, ending: string) => `${fileNameOf(title, "content")}.${ending}`;

/**
 * Passes on `body` and `description` only if they are defined, so an empty string still reaches
 * the document builder.
 */
async function wordFile({ title, body, description }: ContentDraft): Promise<ExportedFile> {
  const bytes = await buildWordDocument({
    title,
    author: currentBrand().companyName,
    ...(body !== undefined && { body }),
    ...(description !== undefined && { description }),
  });
  return {
    filename: fileName(title, "docx"),
    mime: WORD_TYPE,
    base64: Buffer.from(bytes).toString("base64"),
  };
}

function markdownFile({ title, body, description = "" }: ContentDraft): ExportedFile {
  // A body is written as it is, without the title. Only a missing one is replaced: "Plan" with the
  // description "Short" gives "# Plan", an empty line and "Short", while "" stays an empty file.
  const text = body ?? `# ${title}\n\n${description}`;
  return {
    filename: fileName(title, "md"),
    mime: "text/markdown",
    base64: Buffer.from(text).toString("base64"),
  };
}

/** Returns a text as a file. Notes the export on the item, and leaves the item's result unchanged. */
export async function exportContent(
  ctx: Context,
  { id, kind, draft }: { id: string; kind: "markdown" | "docx"; draft: ContentDraft },
): Promise<ExportedFile> {
  const items = await ctx.getCoworkerStore();
  if (!(await items.get(id))) throw new RpcError("NOT_FOUND", "Content item not found");
  const file = kind === "docx" ? await wordFile(draft) : markdownFile(draft);
  // Comes after the file is built, so a failed build isn't noted as an export. The note holds the
  // file's name, not its content.
  await noteWentOut(ctx, id, { made: { kind, ref: file.filename } });
  return file;
}

/** Returns the stored result of an item as a Word file. */
export async function pastResultDocx(ctx: Context, { id }: { id: string }): Promise<ExportedFile> {
  const item = await (await ctx.getCoworkerStore()).get(id);
  if (!item) throw new RpcError("NOT_FOUND", "Item not found");
  const { title, body } = writtenText(item);
  // Text of nothing but spaces or line breaks is refused too.
  if (!body.trim()) throw new RpcError("BAD_REQUEST", "This result has no text to put in a document.");
  // An empty title gives "document.docx", whereas "???" isn't empty and gives "content.docx".
  return wordFile({ title: title || "document", body });
}
