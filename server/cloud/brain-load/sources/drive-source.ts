/*
 * Turns Drive files into brain-load items in two stages. The finders search by metadata alone and
 * return items oldest first, and an item of a readable type carries its file's metadata in
 * `unread`. `readDocumentItem` later takes such an item and file, fetches the content, and returns
 * either the item with its text or a failure record. Each Google request gets its token just
 * before it is sent. After an abort, the per-item error handlers rethrow instead of recording a
 * failure.
 */
import { createHash } from "node:crypto";
import type { BrainLoadProfile } from "../../../../common/records/brain-load.js";
import type { DriveFileMeta } from "../../../agents/google-services.js";
import { docxText, pdfText } from "../../../lib/documents/document-text.js";
import { errorMessage } from "../../../lib/log.js";
import { addressesIn, type BrainLoadItem, cutText, dayOf, type SourceFailure } from "../item.js";
import { failureReason, reasonForItem } from "./google-trouble.js";
import type { SourceServices } from "./source-services.js";

const FOLDER = "application/vnd.google-apps.folder";
const GOOGLE_DOCUMENT = "application/vnd.google-apps.document";
const PDF = "application/pdf";
const WORD = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
/**
 * `readText` must be able to convert each of these types. It treats whatever is neither a Google
 * document nor a PDF as Word, so a type added here also needs its own branch there.
 */
const READABLE: readonly string[] = [GOOGLE_DOCUMENT, PDF, WORD];

/** How many levels of folders are searched, including the chosen folder itself. */
const MAX_LEVELS = 11;

/**
 * Only individually chosen files end up in `failures`. A failed folder search rejects the whole
 * call instead.
 */
export interface Found {
  items: BrainLoadItem[];
  failures: SourceFailure[];
}

/** Finds the notes that Gemini wrote about meetings since a time. Doesn't read their texts yet. */
export async function findMeetingNotes(
  { folderIds }: BrainLoadProfile["sources"]["geminiNotes"],
  since: number,
  services: SourceServices,
): Promise<BrainLoadItem[]> {
  const query = `name contains 'Notes by Gemini' and modifiedTime > '${isoTime(since)}' and trashed = false`;
  const queries = folderIds.map((id) => `${query} and '${quoted(id)}' in parents`);
  const files: DriveFileMeta[] = [];
  // Without chosen folders, the bare query runs once and isn't limited to a folder. With folders,
  // `in parents` matches only their direct children, so notes in subfolders aren't found.
  for (const each of queries.length > 0 ? queries : [query]) files.push(...(await search(each, services)));
  return oldestFirst(files).map((file) => driveItem(file, "gemini"));
}

/** Finds the chosen files, and the files in chosen folders, that changed since a time. Doesn't read their texts yet. */
export async function findDocuments(
  { folderIds, fileIds }: BrainLoadProfile["sources"]["drive"],
  since: number,
  services: SourceServices,
): Promise<Found> {
  const files = await walkFolders(folderIds, since, services);
  const failures: SourceFailure[] = [];
  for (const id of fileIds) {
    // Also serves as the small request that `reasonForItem` sends. An error with status 404 gives
    // "http-404" at once, but after one without a status this lookup runs again, and if that gets
    // no clear answer either, the reason is "rate-limited".
    const check = () => fileMeta(id, services);
    try {
      const file = await check();
      // A lookup by id can't filter by time as the folder queries do, so the same strict
      // comparison happens here.
      if (Date.parse(file.modifiedTime) > since) files.push(file);
    } catch (error) {
      services.signal?.throwIfAborted();
      const reason = await reasonForItem(error, check);
      failures.push({ key: `drive:${id}`, error: errorMessage(error), reason });
    }
  }
  return { items: oldestFirst(files).map((file) => driveItem(file, "drive")), failures };
}

async function walkFolders(
  folderIds: readonly string[],
  since: number,
  services: SourceServices,
): Promise<DriveFileMeta[]> {
  const files: DriveFileMeta[] = [];
  // Searches level by level. A chosen folder that lies inside another chosen one is already in
  // `seen`, so it is searched only once.
  const seen = new Set(folderIds);
  let level = [...seen];
  // Depth 0 is the chosen folders, so the last pass, at depth 10, searches folders ten levels
  // below them. Subfolders found in that pass aren't searched.
  for (let depth = 0; depth < MAX_LEVELS && level.length > 0; depth++) {
    const next: string[] = [];
    for (const id of level) {
      // A folder's modification time says nothing about the files in it, so search every folder.
      const query =
        `'${quoted(id)}' in parents and trashed = false and ` +
        `(mimeType = '${FOLDER}' or modifiedTime > '${isoTime(since)}')`;
      for (const file of await search(query, services)) {
        if (file.mimeType !== FOLDER) files.push(file);
        else if (!seen.has(file.id)) {
          // Marks the folder when it is queued, not when it is searched. Otherwise two parents on
          // the same level could queue it twice.
          seen.add(file.id);
          next.push(file.id);
        }
      }
    }
    level = next;
  }
  return files;
}

async function search(query: string, { google, token, signal }: SourceServices): Promise<DriveFileMeta[]> {
  return google.searchDriveFiles(query, { token: await token(), signal });
}

async function fileMeta(id: string, { google, token, signal }: SourceServices): Promise<DriveFileMeta> {
  return google.getDriveFileMeta(id, { token: await token(), signal });
}

function driveItem(file: DriveFileMeta, kind: "gemini" | "drive"): BrainLoadItem {
  const modifiedAt = Date.parse(file.modifiedTime);
  // A name with "2026/02/03" in it gives the date "2026-02-03". Other names, and all files of kind
  // "drive", get the day of the last change, which for notes may be later than the meeting.
  const named = kind === "gemini" ? /(\d{4})\/(\d{2})\/(\d{2})/.exec(file.name) : null;
  return {
    key: `drive:${file.id}`,
    version: file.modifiedTime,
    kind,
    title: file.name,
    url: file.webViewLink ?? "",
    date: named ? named.slice(1).join("-") : dayOf(modifiedAt),
    modifiedAt,
    participants: [],
    bulk: false,
    text: "",
    truncated: false,
    ...(READABLE.includes(file.mimeType) ? { unread: { source: "drive", file } } : { unsupported: true }),
  };
}

/** Returns the item with its text, or the failure. */
export async function readDocumentItem(
  item: BrainLoadItem,
  file: DriveFileMeta,
  services: SourceServices,
): Promise<BrainLoadItem | SourceFailure> {
  try {
    const { text, truncated } = cutText(await readText(file, services));
    const { unread: _, ...rest } = item;
    // Replaces the modification time as the version with a hash of the returned text. Saving a
    // file again without changing that text therefore gives the same version.
    return {
      ...rest,
      text,
      truncated,
      version: createHash("sha256").update(text).digest("hex"),
      participants: item.kind === "gemini" ? invitedIn(text) : [],
    };
  } catch (error) {
    services.signal?.throwIfAborted();
    const reason = await reasonForItem(error, () => fileMeta(file.id, services));
    // Keeps the version from the search, because there is no new text to hash.
    return { key: item.key, error: errorMessage(error), reason, version: item.version };
  }
}

async function readText(file: DriveFileMeta, { google, token, signal }: SourceServices): Promise<string> {
  const options = { token: await token(), signal };
  // Google documents have no bytes of their own to download, so they must be exported as text.
  if (file.mimeType === GOOGLE_DOCUMENT) return google.exportDriveFileText(file.id, options);
  const { bytes } = await google.downloadDriveFile(file, options);
  return file.mimeType === PDF ? pdfText(bytes, signal) : docxText(bytes, signal);
}

/** Returns the addresses in the line about invited people and in the lines after it, up to a blank one. */
function invitedIn(text: string): string[] {
  const lines = text.split(/\r?\n/);
  const first = lines.findIndex((line) => /^\W*invited\b/i.test(line));
  if (first < 0) return [];
  const end = lines.findIndex((line, index) => index > first && !line.trim());
  return addressesIn(lines.slice(first, end < 0 ? undefined : end).join("\n"));
}

function oldestFirst(files: readonly DriveFileMeta[]): DriveFileMeta[] {
  return files.toSorted((a, b) => Date.parse(a.modifiedTime) - Date.parse(b.modifiedTime));
}

function isoTime(time: number): string {
  return new Date(time).toISOString();
}

/** Escapes a text for use between single quotes in Drive's query language. */
function quoted(id: string): string {
  // Backslashes must come first. In the other order, the backslash added before a quote would
  // itself be doubled, and the quote would end the string early.
  return id.replaceAll("\\", "\\\\").replaceAll("'", "\\'");
}

/** Describes why a whole source couldn't be searched. */
export function sourceFailure(kind: string, error: unknown): SourceFailure {
  // The source's kind serves as the key, and no second request is sent, because there is no single
  // item to ask Google about.
  return { key: kind, error: errorMessage(error), reason: failureReason(error) };
}
