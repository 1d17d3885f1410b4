import { createHash } from "node:crypto";
import { constants, open } from "node:fs/promises";
import { extname } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { FileConflictError, FileOpError } from "../errors.js";
import { resolveInWorkspace } from "./workspace-path.js";

/** Focus can't read, save or show larger files, not even from a snapshot. */
export const FOCUS_FILE_MAX_BYTES = 10_485_760;
const EDITABLE_BYTES = 2_097_152;
const BINARY_HEAD_BYTES = 1_048_576;
const BINARY_TEST_BYTES = 8_192;

/** Image types by file extension. */
export const IMAGE_TYPES: ReadonlyMap<string, string> = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".svg", "image/svg+xml"],
  [".ico", "image/x-icon"],
  [".bmp", "image/bmp"],
  [".avif", "image/avif"],
]);

export type LineEnd = "lf" | "crlf";
/**
 * Why the text can't be edited: it is too long, it isn't UTF-8, or it has different line endings. In the last two
 * cases, saving would change other parts of the file.
 */
export type ReadOnlyReason = "large" | "encoding" | "mixed";

export interface FileText {
  /** The file's text, with "\n" in place of each "\r\n". */
  content: string;
  eol: LineEnd;
  readOnly: false | ReadOnlyReason;
}

export type FileRead =
  | { kind: "tooLarge"; size: number }
  | { kind: "image"; size: number; hash: string }
  /** `head` is the beginning of the file in Base64. */
  | { kind: "binary"; size: number; head: string }
  | ({ kind: "text"; size: number; hash: string } & FileText);

export async function readWorkspaceFile(folder: string, path: string): Promise<FileRead> {
  const { abs } = await resolveInWorkspace(folder, path);
  const found = await readRegular(abs);
  if ("size" in found) return { kind: "tooLarge", size: found.size };
  const { bytes } = found;
  const size = bytes.length;
  if (IMAGE_TYPES.has(extname(abs).toLowerCase())) return { kind: "image", size, hash: contentHash(bytes) };
  if (isBinary(bytes))
    return { kind: "binary", size, head: bytes.subarray(0, BINARY_HEAD_BYTES).toString("base64") };
  return { kind: "text", size, hash: contentHash(bytes), ...decodeText(bytes) };
}

/**
 * Returns the content of a file, or only its size if it is too large. Throws if the path isn't a regular file, but for
 * example a folder, a pipe or a symlink.
 */
export async function readRegular(abs: string): Promise<{ bytes: Buffer; mode: number } | { size: number }> {
  try {
    const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
    const file = await open(abs, flags);
    try {
      const stats = await file.stat();
      if (stats.isDirectory()) throw new FileOpError("IS_DIRECTORY", "That path is a folder");
      if (!stats.isFile()) throw new FileOpError("NOT_EDITABLE", "That is not a regular file");
      if (stats.size > FOCUS_FILE_MAX_BYTES) return { size: stats.size };
      return { bytes: await file.readFile(), mode: stats.mode & 0o7777 };
    } finally {
      await file.close();
    }
  } catch (error) {
    throw toFileOpError(error);
  }
}

export function contentHash(bytes: Uint8Array): string {
  return createHash("sha1").update(bytes).digest("hex");
}

export function isBinary(bytes: Buffer): boolean {
  return bytes.subarray(0, BINARY_TEST_BYTES).includes(0);
}

const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
const lenient = new TextDecoder("utf-8", { ignoreBOM: true });

/** Decodes a file. A byte order mark stays in the text, so that saving keeps it. */
export function decodeText(bytes: Uint8Array, { limit = EDITABLE_BYTES } = {}): FileText {
  let readOnly: FileText["readOnly"] = bytes.length > limit ? "large" : false;
  let text: string;
  try {
    text = strict.decode(bytes);
  } catch {
    text = lenient.decode(bytes);
    readOnly = "encoding";
  }
  const eol = text.includes("\r\n") ? "crlf" : "lf";
  if (readOnly === false && mixesLineEnds(text, eol)) readOnly = "mixed";
  return { content: eol === "crlf" ? text.replaceAll("\r\n", "\n") : text, eol, readOnly };
}

/**
 * Whether an editor would change the line endings. It uses one kind for the whole file, and treats a single carriage
 * return as a line ending.
 */
function mixesLineEnds(text: string, eol: LineEnd): boolean {
  return /\r(?!\n)/.test(text) || (eol === "crlf" && /(?<!\r)\n(?!$)/.test(text));
}

const SENTENCES: Record<string, [FileOpError["code"], string]> = {
  // Symlinks are resolved before a file is opened, so this error means that the symlink is broken.
  ELOOP: ["NOT_EDITABLE", "That is not a regular file"],
  ENOENT: ["NOT_FOUND", "No such file or folder"],
  EEXIST: ["EXISTS", "That name already exists"],
  EISDIR: ["IS_DIRECTORY", "That path is a folder"],
  ENOTDIR: ["NOT_A_DIRECTORY", "A part of that path is a file"],
};

export function toFileOpError(error: unknown): unknown {
  if (error instanceof FileOpError || error instanceof FileConflictError) return error;
  const known = SENTENCES[errorCode(error) ?? ""];
  return known ? new FileOpError(...known) : error;
}
