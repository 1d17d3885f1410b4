/*
 * Turns the file that a run wrote into what the user chose: a Google Doc, a Google Sheet, a PDF, a
 * Gmail draft or just the page in the app. `deliverChipResult` rejects a mail without Gmail first,
 * then reads the file and branches by format. Everything outside goes through `DeliveryPorts`, and
 * each file or draft is recorded right after it exists, so a later failure doesn't lose it.
 * Expected problems come back as `{ error }`, while other errors are thrown to the caller.
 */
import { join } from "node:path";
import { RESULT_FILE_MAX_BYTES } from "../../../common/cowork/chip-package.js";
import {
  RESULT_DESTINATIONS,
  RESULT_FORMATS,
  type ResultChoice,
  resultFilePath,
} from "../../../common/cowork/results.js";
import { escapeHtml } from "../../../common/escape-html.js";
import { fileNameOf } from "../../../common/file-name.js";
import { wordsOfMarkdown } from "../../../common/html/markdown-text.js";
import { readHtml } from "../../../common/html/read-html.js";
import { withPeriod } from "../../../common/with-period.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { DocumentToExport } from "./export-prompts.js";
import type { ExportedDocument, ExportedSheet } from "./google-documents.js";
import { htmlToMarkdown } from "./html-to-markdown.js";
import type { DraftToSave } from "./mail-drafts.js";

/** Where a result was delivered, as stored on its item. */
export type DeliveryResult =
  | { kind: "page" }
  | { kind: "drive"; url: string }
  /** A Word file, if a Google Doc couldn't be created. */
  | { kind: "docx"; path: string; reason?: string }
  /** `name` is the file name for users who save the file. */
  | { kind: "pdf"; path: string; name?: string }
  | { kind: "gmail-draft"; draftId: string; url?: string };

/**
 * One delivery can make two of these: a Google Sheet sent by mail is recorded first as "gsheet",
 * and its draft then as "gmail-draft".
 */
export interface ExportRecord {
  kind: "gdoc" | "gsheet" | "docx" | "pdf" | "gmail-draft";
  /** An address, a path or the id of a draft. */
  ref: string;
}

export interface Delivery {
  choice: ResultChoice;
  title: string;
  workspacePath: string;
  /**
   * Takes a path relative to the workspace. A missing file must be reported as an `RpcError` with
   * the code NOT_FOUND, because `unlessMissing` recognizes nothing else.
   */
  read(path: string, maxBytes: number): Promise<Buffer>;
}

/** The outside services that a delivery uses. */
export interface DeliveryPorts {
  exportDoc(document: DocumentToExport): Promise<ExportedDocument>;
  exportSheet(sheet: { title: string; csv: string }): Promise<ExportedSheet>;
  /**
   * Gets the absolute path of the PDF, unlike `read`, which gets the relative one.
   */
  printPdf(html: string, target: string): Promise<{ ok: true } | { error: string }>;
  gmailConnected(): Promise<boolean>;
  /** Returns the draft's id. */
  createDraft(draft: DraftToSave): Promise<string>;
  record(made: ExportRecord): Promise<void>;
}

type Outcome = DeliveryResult | { error: string };

const TABLE_READ_CAP_BYTES = 1_000_000;
/**
 * 20 MiB, which is 20,971,520 bytes. It applies only when the PDF is read back for a mail.
 */
const PDF_ATTACHMENT_CAP_BYTES = 20 * 1024 * 1024;
const PDF = "output/result.pdf";

/** Delivers the result of a run in the format and to the destination that the user chose. */
export async function deliverChipResult(delivery: Delivery, ports: DeliveryPorts): Promise<Outcome> {
  const { choice, title, read } = delivery;
  const { format, destination } = choice;
  const isMail = destination === "gmail-draft";
  if (format === "page" && destination === "app") return { kind: "page" };
  // Comes before any reading or exporting, so that no Google file or PDF is made for a draft that
  // can't be saved.
  if (isMail && !(await ports.gmailConnected())) {
    return { error: "Connect Gmail in Settings → Connections → Integrations to save drafts." };
  }
  const file = resultFilePath(format);
  // Allow more for a page than for a table, because a page contains its pictures.
  const cap = format === "google-sheet" ? TABLE_READ_CAP_BYTES : RESULT_FILE_MAX_BYTES;
  const bytes = await unlessMissing(read(file, cap));
  // Only a missing file ends here. An empty file is still a Buffer, which is truthy, and is
  // delivered.
  if (!bytes) return { error: `The run hasn't written ${file} yet.` };
  const text = bytes.toString("utf8");

  if (format === "google-sheet") {
    const sheet = await ports.exportSheet({ title, csv: text });
    if (sheet.status === "failed") {
      // Without a reason, the message reads "The Google Sheet couldn't be made. The CSV is still
      // in the app."
      const why = sheet.reason ? `: ${withPeriod(sheet.reason)}` : ".";
      return { error: `The Google Sheet couldn't be made${why} The CSV is still in the app.` };
    }
    await ports.record({ kind: "gsheet", ref: sheet.sheetUrl });
    return isMail ? linkDraft(ports, title, sheet.sheetUrl) : { kind: "drive", url: sheet.sheetUrl };
  }
  const page = htmlToMarkdown(text);
  // The page's own title wins, then its first heading of level 1, then the title of the run.
  const named = { title: page.title ?? headingOf(page.body) ?? title, body: page.body };
  if (format === "google-doc") return deliverDoc(named, isMail, ports);
  if (format === "pdf") return deliverPdf(delivery, named.title, text, ports);
  if (format === "page" && isMail) {
    const plain = await unlessMissing(read("output/result.txt", RESULT_FILE_MAX_BYTES));
    // The run's own text version is preferred, even if it is empty. Only if the file is missing is
    // the text taken from the page.
    const body = plain?.toString("utf8") ?? readHtml(text, { isSpaced: true }).text;
    return draft(ports, { subject: named.title, body, bodyHtml: text });
  }
  // Reached by combinations that no branch above handles, such as a page for Google Drive.
  return {
    error: `${RESULT_FORMATS[format].label} can't go to ${RESULT_DESTINATIONS[destination].label} yet.`,
  };
}

async function deliverDoc(
  document: DocumentToExport,
  isMail: boolean,
  ports: DeliveryPorts,
): Promise<Outcome> {
  const made = await ports.exportDoc(document);
  if (made.status === "local") {
    const { localPath: path, reason } = made;
    // Recorded before the check for mail, so the Word file is known even when the user gets an
    // error.
    await ports.record({ kind: "docx", ref: path });
    if (!isMail) return { kind: "docx", path, ...(reason && { reason }) };
    const why = reason ? ` (${reason})` : "";
    // The draft would only contain a link to the Google Doc, so without the Doc there is nothing
    // to send.
    return {
      error: `The Google Doc couldn't be made${why}, so no draft was saved. A Word file is at ${path}.`,
    };
  }
  await ports.record({ kind: "gdoc", ref: made.docUrl });
  return isMail ? linkDraft(ports, document.title, made.docUrl) : { kind: "drive", url: made.docUrl };
}

async function deliverPdf(
  { choice, workspacePath, read }: Delivery,
  title: string,
  html: string,
  ports: DeliveryPorts,
): Promise<Outcome> {
  const path = join(workspacePath, PDF);
  const printed = await ports.printPdf(html, path);
  if ("error" in printed) return printed;
  // The PDF exists from here on, even if reading it back or creating the draft fails.
  await ports.record({ kind: "pdf", ref: path });
  // The file on disk is always `result.pdf`. This name is only for the user, and falls back to
  // "result".
  const filename = `${fileNameOf(title, "result")}.pdf`;
  if (choice.destination === "app") return { kind: "pdf", path, name: filename };
  const bytes = await read(PDF, PDF_ATTACHMENT_CAP_BYTES);
  const attachments = [{ filename, contentType: "application/pdf", bytes }];
  return draft(ports, { subject: title, body: "The PDF is attached.", attachments });
}

async function linkDraft(ports: DeliveryPorts, subject: string, url: string): Promise<Outcome> {
  // The title can come from the agent's page, so it is escaped like the address before it becomes
  // HTML.
  const bodyHtml = `<p><a href="${escapeHtml(url)}">${escapeHtml(subject)}</a></p>`;
  return { ...(await draft(ports, { subject, body: `${subject}\n${url}`, bodyHtml })), url };
}

/**
 * Records the draft only once it has an id. If `createDraft` throws, nothing is recorded and the
 * error reaches the caller.
 */
async function draft(ports: DeliveryPorts, words: DraftToSave) {
  const draftId = await ports.createDraft(words);
  await ports.record({ kind: "gmail-draft", ref: draftId });
  return { kind: "gmail-draft" as const, draftId };
}

/** Returns the first heading of level 1. */
export function headingOf(markdown: string): string | undefined {
  const heading = /^#[ \t]+(\S.*)$/m.exec(markdown)?.[1];
  // A heading without any words counts as none, so that the caller falls back to the run's title.
  return (heading && wordsOfMarkdown(heading)) || undefined;
}

/**
 * Turns a missing file into null, so that callers can explain it or use a substitute. Other errors
 * are thrown again.
 */
async function unlessMissing(reading: Promise<Buffer>): Promise<Buffer | null> {
  try {
    return await reading;
  } catch (error) {
    if (error instanceof RpcError && error.code === "NOT_FOUND") return null;
    throw error;
  }
}
