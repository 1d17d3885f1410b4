/*
 * Delivers the results of runs and exports texts to Google Docs. Each request looks up its item,
 * and for a run also the session whose workspace holds the files, then does the slow work through
 * `joinRunning`, which shares one promise among equal requests. The keys contain a signature or
 * hash of the content, so changed content starts work of its own. Whatever was made is noted on
 * the item afterwards. `exportGoogleDoc` is the one that answers before its work is done, so its
 * outcome can only be seen on the item.
 */
import { createHash } from "node:crypto";
import { basename, extname, join } from "node:path";
import { RESULT_FILE_MAX_BYTES } from "../../../common/cowork/chip-package.js";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { type ResultChoice, resultChoiceOf, resultFilePath } from "../../../common/cowork/results.js";
import { writtenText } from "../../../common/cowork/written-text.js";
import type { CoworkItem } from "../../../common/records/cowork-items.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { signatureOf } from "../../lib/atomic-write.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { beforeServerStops } from "../../lib/process/until-server-stops.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";
import { extendLinks, noteWentOut } from "../items/went-out.js";
import { guardWorkspacePath, readRunFile } from "../transcript/run-files.js";
import { type DeliveryResult, deliverChipResult, type ExportRecord, headingOf } from "./deliver-result.js";
import type { DocumentToExport } from "./export-prompts.js";
import { type ExportedDocument, exportToGoogleDoc, exportToGoogleSheet } from "./google-documents.js";
import { htmlToMarkdown } from "./html-to-markdown.js";
import { isGmailConnected, saveDraft } from "./mail-drafts.js";
import { printHtmlToPdf } from "./print-pdf.js";

const MAX_TEXT_BYTES = 1_000_000;

/**
 * Returns the running promise for `key`, or starts the work and remembers it. Callers that join
 * also share a failure. The entry goes away when the work settles, so a later request with the
 * same key starts again.
 */
function joinRunning<T>(running: Map<string, Promise<T>>, key: string, start: () => Promise<T>): Promise<T> {
  const known = running.get(key);
  if (known) return known;
  // The callback of `finally` runs asynchronously, so the entry is deleted after `set` below has
  // stored it, even if the work settles at once.
  const work = beforeServerStops(start().finally(() => running.delete(key)));
  running.set(key, work);
  return work;
}

/**
 * The deliveries in progress. Each takes minutes, so a second request for the same delivery, such as from a reopened
 * window, gets the result of the first.
 */
const deliveries = new Map<string, Promise<DeliveryResult>>();
/**
 * Keyed by item and a hash of the title, body and folder.
 */
const exportsUnderWay = new Map<string, Promise<void>>();
/**
 * Keyed by item, file path and a hash of the file's text.
 */
const savedFiles = new Map<string, Promise<SavedFile>>();

/**
 * A Google Doc, or a Word file if that couldn't be created. Both contain only text, so `lacksPictures` says whether the
 * original has pictures.
 */
type SavedFile = ({ url: string } | { docx: string; reason?: string }) & { lacksPictures?: boolean };

/**
 * Neither pattern has the `g` flag, because `test` would then remember its position and could miss
 * a picture in the next file.
 */
const PICTURE = { ".html": /<(?:img|svg)[\s>]/i, ".md": /!\[/ };

/**
 * Delivers a run's result in the format chosen for it, and resolves when the delivery has
 * finished.
 */
export async function deliverRunResult(
  ctx: CoworkContext,
  { itemId }: { itemId: string },
): Promise<DeliveryResult> {
  const { item, session } = await runOf(ctx, itemId);
  const choice = resultChoiceOf(item);
  if (!choice) throw new RpcError("BAD_REQUEST", "This run has no result to deliver.");
  const file = join(session.workspacePath, resultFilePath(choice.format));
  // An error here only makes the signature null. The delivery still starts and reads the file
  // itself.
  const content = await signatureOf(file).catch(() => null);
  return joinRunning(deliveries, `${itemId} ${content}`, () => deliver(ctx, item, session, choice));
}

/** Returns the name that recipients see. Older runs only have the item's title, which the user may have changed. */
function nameOf(item: Readonly<CoworkItem>): string {
  return (item.kind === "chip-run" && item.input.chipLabel) || item.title;
}

/**
 * Gives `deliverChipResult` the file reader and the export, print and mail functions it needs,
 * already bound to this run, and turns an `error` in its result into a thrown one.
 */
async function deliver(
  ctx: CoworkContext,
  item: Readonly<CoworkItem>,
  { workspacePath }: Readonly<SessionRecord>,
  choice: ResultChoice,
): Promise<DeliveryResult> {
  const read = (path: string, maxBytes: number) => readRunFile(workspacePath, path, maxBytes);
  const result = await deliverChipResult(
    { choice, title: nameOf(item), workspacePath, read },
    {
      exportDoc: (document) => exportToGoogleDoc(document, workspacePath),
      exportSheet: exportToGoogleSheet,
      printPdf: printHtmlToPdf,
      gmailConnected: () => isGmailConnected(ctx),
      createDraft: (draft) => saveDraft(ctx, draft),
      record: async (made) => void (await noteWentOut(ctx, item.id, { made })),
    },
  );
  // `record` writes to the item separately while the delivery runs. An error here only keeps the
  // `delivered` link from being set.
  if ("error" in result) throw new RpcError("PRECONDITION_FAILED", result.error);
  await noteWentOut(ctx, item.id, { links: { delivered: result } });
  return result;
}

/** Returns the item and the session of a run. Throws if one of them no longer exists. */
async function runOf(ctx: CoworkContext, itemId: string) {
  const gone = new RpcError("NOT_FOUND", "That run isn't there anymore.");
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  // `card` is set only if the item exists, so the check below covers a missing item as well as an
  // item without a card.
  const card = item && linkedCard(item.links);
  if (!card) throw gone;
  const session = await (await ctx.getSessionManager(card.slug)).get(card.cardId);
  if (!session) throw gone;
  return { item, session };
}

/**
 * An export that isn't `exported` has left a local Word file, so its path becomes the reference
 * instead of a link.
 */
const recordOf = (made: ExportedDocument): ExportRecord =>
  made.status === "exported" ? { kind: "gdoc", ref: made.docUrl } : { kind: "docx", ref: made.localPath };

/** Starts an export without waiting for it. The item has `exportingGdoc` until the export has finished. */
export async function exportGoogleDoc(
  ctx: CoworkContext,
  request: { id: string; draft?: { title: string; body: string }; folderId?: string },
): Promise<{ started: true }> {
  const { id, draft, folderId } = request;
  const item = await (await ctx.getCoworkerStore()).get(id);
  if (!item) throw new RpcError("NOT_FOUND", "Item not found");
  const written = writtenText(item);
  // An empty draft title falls back to the item's own title. An empty draft body doesn't fall back
  // and is refused below.
  const title = draft?.title || written.title;
  const { body } = draft ?? written;
  if (!body) throw new RpcError("BAD_REQUEST", "Only a finished deliverable can be exported.");

  const document = { title, body, folderId };
  // The same item with another title, body or folder gets another key, so an edited draft isn't
  // mistaken for the export that is still running.
  const key = `${id} ${createHash("sha256").update(JSON.stringify(document)).digest("hex")}`;
  if (exportsUnderWay.has(key)) return { started: true };
  // Has to be stored before the export starts. Otherwise this `true` could be written after the
  // final `false` and leave the item marked as exporting. It also clears the reason of an earlier
  // attempt.
  await extendLinks(ctx, id, () => ({ exportingGdoc: true, noGdocReason: undefined }));
  void joinRunning(exportsUnderWay, key, () => exportBehind(ctx, id, document));
  return { started: true };
}

/**
 * Nobody awaits this work, so it handles its own errors and reports through the item's links.
 */
async function exportBehind(ctx: CoworkContext, id: string, document: DocumentToExport): Promise<void> {
  try {
    const result = await exportToGoogleDoc(document);
    // A local file counts as a finished export. The reason is kept so that the item can tell why
    // there is no Google Doc.
    const noGdocReason = result.status === "local" ? result.reason : undefined;
    const links = { exportingGdoc: false, noGdocReason };
    await noteWentOut(ctx, id, { made: recordOf(result), links });
  } catch (error) {
    logWarning("cowork", `the document of ${id} could not be exported: ${errorMessage(error)}`);
    // Without this, the item would stay marked as exporting after a failure.
    await extendLinks(ctx, id, () => ({ exportingGdoc: false })).catch(() => undefined);
  }
}

/**
 * Saves one Markdown or HTML file of a run as a document. The checks run from the item to the
 * file's content, so nothing is exported until all of them have passed.
 */
export async function saveRunFileToDocs(
  ctx: CoworkContext,
  { itemId, path }: { itemId: string; path: string },
): Promise<SavedFile> {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  if (!item || !linkedCard(item.links)) throw new RpcError("NOT_FOUND", "That run isn't there anymore.");
  if (item.kind !== "chip-run" && item.kind !== "chip-builder") {
    throw new RpcError("BAD_REQUEST", "Only a chip run's files can be saved to Google Docs.");
  }
  const { workspacePath } = (await runOf(ctx, itemId)).session;
  const file = guardWorkspacePath(workspacePath, path);
  const extension = extname(file).toLowerCase();
  // Also narrows `extension` to the two keys of `PICTURE`, which is indexed with it below. Since
  // it was lowercased, `Plan.MD` is accepted too.
  if (extension !== ".md" && extension !== ".html") {
    throw new RpcError("BAD_REQUEST", "Only .md and .html files can be saved to Google Docs.");
  }
  // Allow more for a page than for Markdown, because a page contains its pictures. The export leaves them out.
  const cap = extension === ".html" ? RESULT_FILE_MAX_BYTES : MAX_TEXT_BYTES;
  const bytes = await readRunFile(workspacePath, file, cap, "Google Docs");
  const text = bytes.toString("utf8");
  const { title, body } = extension === ".html" ? htmlToMarkdown(text) : { title: null, body: text };
  if (!body.trim()) throw new RpcError("BAD_REQUEST", "That file has nothing to save.");
  // Prefers the page's title, then a heading, then the file name. `basename` needs the extension
  // as written: `Plan.MD` gives `Plan`, but the lowercased `.md` wouldn't be removed.
  const document = { title: title || headingOf(body) || basename(file, extname(file)), body };
  const content = createHash("sha256").update(text).digest("hex");
  // Looks at the original text, because `body` may already have lost the pictures in the
  // conversion.
  const lacksPictures = PICTURE[extension].test(text);
  // Only requests that overlap are joined. Saving the same file again later makes another
  // document.
  return joinRunning(savedFiles, `${itemId} ${file} ${content}`, async () => {
    const made = await exportToGoogleDoc(document, workspacePath);
    await noteWentOut(ctx, itemId, { made: recordOf(made) });
    if (made.status === "exported") return { url: made.docUrl, lacksPictures };
    return { docx: made.localPath, ...(made.reason && { reason: made.reason }), lacksPictures };
  });
}
