/*
 * Lists, searches, describes, exports and downloads files through version 3 of the Google Drive
 * API. Each request goes through driveFetch, which adds the caller's token and turns a refusal
 * into a DriveApiError, and driveJson parses the answer where JSON is expected. Calls for a single
 * file build their path with pathOf, which rejects a malformed id before anything is sent. Results
 * aren't kept between calls.
 */
import { parseJson } from "../../../common/json.js";
import type { DriveFileMeta, DriveOptions, GoogleServices } from "../../agents/google-services.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { AnswerTooLongError, fetchOutside, type OutsideAnswer } from "../../lib/outside-fetch.js";
import { refusalWords } from "../../lib/refusal-words.js";
import { isRateLimit } from "../gmail/gmail-fetch.js";
import { dropAccessToken } from "../mail/google-token.js";

/**
 * Thrown when Drive refuses a request, but also when a successful answer isn't the expected JSON,
 * so the status can be below 400.
 */
export class DriveApiError extends Error {
  override name = "DriveApiError";
  readonly status: number;
  readonly rateLimited: boolean;

  constructor(status: number, text: string) {
    // Can be empty, in which case the message ends after the status.
    const reason = refusalWords(text);
    super(`Drive answered ${status}${reason && `: ${reason}`}`);
    this.status = status;
    this.rateLimited = isRateLimit(status, parseJson(text));
  }
}

const GOOGLE_DOCUMENT = "application/vnd.google-apps.document";
const WORD = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
/**
 * Equals 15,728,640 bytes. The error text in downloadDriveFile repeats the limit, so change both
 * together.
 */
const MAX_DOWNLOAD_BYTES = 15 * 1024 * 1024;
const FIELDS = "id,name,mimeType,modifiedTime,webViewLink";
/**
 * Without this parameter, Drive treats files in shared drives as not found.
 */
const SHARED_DRIVES = { supportsAllDrives: "true" };

async function driveFetch(
  path: string,
  query: Record<string, string>,
  { token, fetch, signal }: DriveOptions,
  maxBytes?: number,
): Promise<OutsideAnswer> {
  // An empty variable also falls back to the default, because of "||".
  const base = process.env.PLENARA_DRIVE_URL || ENDPOINTS.drive;
  // The query gets encoded here, so callers pass plain values. The path goes in as it is, so it
  // must be valid already.
  const answer = await fetchOutside(
    `${base}/drive/v3/${path}?${new URLSearchParams(query)}`,
    { headers: { authorization: `Bearer ${token}` } },
    { service: "Google", fetch, signal, maxBytes },
  );
  if (answer.ok) return answer;
  // Google no longer accepts this token, so a later request shouldn't use it again. This request
  // still fails, as nothing is retried here.
  if (answer.status === 401) dropAccessToken(token);
  throw new DriveApiError(answer.status, answer.body.toString());
}

/**
 * T is the caller's claim about the answer: only the JSON syntax is checked, not the shape.
 */
async function driveJson<T>(...request: Parameters<typeof driveFetch>): Promise<T> {
  const { status, body } = await driveFetch(...request);
  const text = body.toString();
  try {
    return JSON.parse(text);
  } catch {
    throw new DriveApiError(status, text);
  }
}

export interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  /** Null if Drive reports none. */
  size: number | null;
  kind: "image" | "doc";
}

/**
 * Also decides what listDriveFolder returns: a type that is missing here, such as a subfolder or a
 * spreadsheet, is left out.
 */
const KINDS = new Map<string, DriveFile["kind"]>([
  ["image/png", "image"],
  ["image/jpeg", "image"],
  ["image/webp", "image"],
  [GOOGLE_DOCUMENT, "doc"],
  [WORD, "doc"],
  ["application/pdf", "doc"],
]);

/** Lists the pictures and documents in a folder, sorted by name. */
export async function listDriveFolder(folderId: string, options: DriveOptions): Promise<DriveFile[]> {
  // The id stands between single quotes in the query, so a quote in it would end the string early.
  // For example, a'b becomes a\'b.
  const folder = folderId.replace(/[\\']/g, "\\$&");
  const { files = [] } = await driveJson<{
    files?: { id: string; name: string; mimeType: string; size?: string }[];
  }>(
    "files",
    {
      q: `'${folder}' in parents and trashed = false`,
      pageSize: "200",
      fields: "files(id,name,mimeType,size)",
      orderBy: "name",
      includeItemsFromAllDrives: "true",
      ...SHARED_DRIVES,
    },
    options,
  );
  return files.flatMap(({ id, name, mimeType, size }) => {
    const kind = KINDS.get(mimeType);
    // Drive sends the size as text, so "2048" becomes 2048.
    return kind ? [{ id, name, mimeType, size: size === undefined ? null : Number(size), kind }] : [];
  });
}

/**
 * Returns all files that match a query in Drive's query language. The file that hasn't changed for longest comes first.
 */
export async function searchDriveFiles(query: string, options: DriveOptions): Promise<DriveFileMeta[]> {
  const found: DriveFileMeta[] = [];
  let pageToken: string | undefined;
  // The first round sends no pageToken. Each later round repeats the same query with the token of
  // the page before, until an answer has none. If one page fails, the whole search fails.
  do {
    const page = await driveJson<{ files?: DriveFileMeta[]; nextPageToken?: string }>(
      "files",
      {
        q: query,
        pageSize: "100",
        orderBy: "modifiedTime",
        fields: `nextPageToken,files(${FIELDS})`,
        corpora: "allDrives",
        includeItemsFromAllDrives: "true",
        ...SHARED_DRIVES,
        ...(pageToken && { pageToken }),
      },
      options,
    );
    found.push(...(page.files ?? []));
    pageToken = page.nextPageToken;
  } while (pageToken);
  return found;
}

export function getDriveFileMeta(id: string, options: DriveOptions): Promise<DriveFileMeta> {
  return driveJson(pathOf(id), { fields: FIELDS, ...SHARED_DRIVES }, options);
}

export const exportDriveFileText: GoogleServices["exportDriveFileText"] = async (id, options) => {
  const { mimeType = "text/markdown" } = options;
  return (await driveFetch(`${pathOf(id)}/export`, { mimeType }, options)).body.toString();
};

export const downloadDriveFile: GoogleServices["downloadDriveFile"] = async (file, options) => {
  // A Google document has no file content of its own to download, so it is exported as a Word
  // file.
  const isExported = file.mimeType === GOOGLE_DOCUMENT;
  const path = isExported ? `${pathOf(file.id)}/export` : pathOf(file.id);
  // Without alt=media, Drive would answer with the file's metadata instead of its content.
  const query: Record<string, string> = isExported ? { mimeType: WORD } : { alt: "media", ...SHARED_DRIVES };
  try {
    const { body: bytes } = await driveFetch(path, query, options, MAX_DOWNLOAD_BYTES);
    if (!isExported) return { name: file.name, mimeType: file.mimeType, bytes };
    // "Plan" becomes "Plan.docx", while "Plan.DOCX" keeps its name.
    const name = /\.docx$/i.test(file.name) ? file.name : `${file.name}.docx`;
    return { name, mimeType: WORD, bytes };
  } catch (error) {
    // Names the file for the reader. Other errors pass unchanged, so callers can still read the
    // status of a DriveApiError.
    if (error instanceof AnswerTooLongError) throw new Error(`${file.name} is over 15 MB`);
    throw error;
  }
};

/**
 * Accepts letters, digits, "_" and "-". An empty id fails too, as at least one character is
 * required.
 */
function pathOf(id: string): string {
  // The id becomes part of the address, where ".." would lead to another path.
  if (!/^[\w-]+$/.test(id)) throw new Error(`Invalid Drive id: ${JSON.stringify(id)}`);
  return `files/${id}`;
}
