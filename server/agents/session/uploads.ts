import { mkdir, writeFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { plainFileName } from "../../../common/file-name.js";
import { BLOCKED_UPLOAD_ENDINGS, MAX_UPLOAD_BYTES, tooLargeText } from "../../../common/upload-limit.js";
import { digestOf } from "../../lib/digest.js";
import { errorCode } from "../../lib/file-error.js";
import { SESSION_FILES } from "./session-files.js";
import { appendGitExclude, LeadsOutsideError, notePlacedFiles, workspaceFolder } from "./workspace-files.js";

const FOLDER = SESSION_FILES.uploads;
const MAX_PART_BYTES = 80;

export interface StoredUpload {
  absolutePath: string;
  /** Relative to the folder that the caller passed. */
  relativePath: string;
}

/** Why an upload was refused, with the status for the HTTP response. */
export class UploadRefusedError extends Error {
  override name = "UploadRefusedError";
  readonly statusCode: number;

  constructor(statusCode: number, sentence: string) {
    super(sentence);
    this.statusCode = statusCode;
  }
}

/**
 * Returns a safe name for an upload. Its path is typed into terminals, where spaces and line breaks have a special
 * meaning.
 */
export function safeUploadName(name: string): string {
  const base = basename(name);
  const extension = extname(base);
  const stem = plainFileName(base.slice(0, base.length - extension.length), MAX_PART_BYTES) || "image";
  const ending = plainFileName(extension, MAX_PART_BYTES).toLowerCase();
  return ending ? `${stem}.${ending}` : stem;
}

export async function storeUpload(
  folder: string,
  filename: string,
  bytes: Uint8Array,
): Promise<StoredUpload> {
  const name = acceptedName(filename, bytes);
  await mkdir(folder, { recursive: true });
  return store(folder, name, bytes);
}

/** Stores a file for the agent that works in a folder, and keeps it out of the card's commits. */
export async function storeWorktreeUpload(
  worktreeRoot: string,
  filename: string,
  bytes: Uint8Array,
): Promise<StoredUpload> {
  const name = acceptedName(filename, bytes);
  await appendGitExclude(worktreeRoot, [`${FOLDER}/`]);
  const folder = await workspaceFolder(worktreeRoot, FOLDER).catch((error) => {
    throw error instanceof LeadsOutsideError ? new UploadRefusedError(403, error.message) : error;
  });
  const { absolutePath, relativePath: file } = await store(folder, name, bytes);
  const relativePath = `${FOLDER}/${file}`;
  await notePlacedFiles(worktreeRoot, new Map([[relativePath, digestOf(bytes)]]));
  return { absolutePath, relativePath };
}

function acceptedName(filename: string, bytes: Uint8Array): string {
  if (bytes.length === 0) throw new UploadRefusedError(400, `${basename(filename)} is empty.`);
  if (bytes.length > MAX_UPLOAD_BYTES)
    throw new UploadRefusedError(413, tooLargeText(basename(filename), bytes.length));
  const name = safeUploadName(filename);
  // Check the name as it will be stored, because cleaning turns "run.sh " into "run.sh".
  const extension = extname(name);
  if (BLOCKED_UPLOAD_ENDINGS.includes(extension)) {
    const given = extname(basename(filename));
    const shown = given.toLowerCase() === extension ? given : extension;
    const sentence = `Blocked file type: ${shown}. Executable files cannot be uploaded for safety.`;
    throw new UploadRefusedError(415, sentence);
  }
  return name;
}

async function store(folder: string, name: string, bytes: Uint8Array): Promise<StoredUpload> {
  for (let time = Date.now(); ; time += 1) {
    const file = `${time}-${name}`;
    const absolutePath = join(folder, file);
    try {
      // Never overwrite a file, because images that are pasted together often have the same name and the same
      // millisecond.
      await writeFile(absolutePath, bytes, { flag: "wx" });
      return { absolutePath, relativePath: file };
    } catch (error) {
      if (errorCode(error) !== "EEXIST") throw error;
    }
  }
}
