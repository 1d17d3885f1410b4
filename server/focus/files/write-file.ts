import { randomBytes } from "node:crypto";
import { constants, copyFile, link, mkdir, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { errorCode } from "../../lib/file-error.js";
import { FileConflictError, FileOpError } from "../errors.js";
import { contentHash, decodeText, type LineEnd, readRegular, toFileOpError } from "./read-file.js";
import { resolveInWorkspace } from "./workspace-path.js";

const CRLF = Buffer.from("\r\n");

export interface NewFileText {
  text: string;
  /** The hash of the file when the page read it. Null for a new file. */
  expected: string | null;
  eol: LineEnd;
  /** Throws if the file must not be written now. Called last, right before the new text replaces the old one. */
  assertWritable?: () => Promise<void>;
}

/** Saves a text. Throws if the file has changed since the page read it. */
export async function writeWorkspaceFile(
  folder: string,
  path: string,
  { text, expected, eol, assertWritable = async () => {} }: NewFileText,
): Promise<{ hash: string }> {
  const { abs } = await resolveInWorkspace(folder, path, { forWrite: true });
  let bytes: Buffer = Buffer.from(eol === "crlf" ? text.replace(/\r?\n/g, "\r\n") : text);
  try {
    if (expected === null) await createFile(abs, bytes, assertWritable);
    else bytes = await replace(abs, bytes, expected, assertWritable);
  } catch (error) {
    throw toFileOpError(error);
  }
  return { hash: contentHash(bytes) };
}

/** Creates the file with its whole text at once, and never overwrites an existing file. */
async function createFile(abs: string, bytes: Buffer, assertWritable: () => Promise<void>): Promise<void> {
  await mkdir(dirname(abs), { recursive: true });
  const temporary = temporaryBeside(abs);
  try {
    await writeFile(temporary, bytes, { flag: "wx" });
    await assertWritable();
    await link(temporary, abs).catch((error: unknown) => {
      if (errorCode(error) === "EEXIST") throw error;
      // Copy the file instead, because not every disk supports hard links.
      return copyFile(temporary, abs, constants.COPYFILE_EXCL);
    });
  } catch (error) {
    if (errorCode(error) !== "EEXIST") throw error;
    throw new FileConflictError(await hashOnDisk(abs).catch(() => null));
  } finally {
    await rm(temporary, { force: true });
  }
}

/**
 * Returns the path for a temporary file. Don't change the form of its name, because file watchers recognise and ignore
 * it.
 */
function temporaryBeside(abs: string): string {
  return join(dirname(abs), `.${basename(abs)}.voxbury-${randomBytes(6).toString("hex")}.tmp`);
}

/** Replaces the file's text and returns the bytes that it has now. */
async function replace(
  abs: string,
  wanted: Buffer,
  expected: string,
  assertWritable: () => Promise<void>,
): Promise<Buffer> {
  const { bytes: current, mode } = await readCurrent(abs);
  assertSame(contentHash(current), expected);
  assertEditable(current);
  const bytes = withLastLineEndOf(current, wanted);
  const written = await replaceFile(abs, bytes, {
    mode,
    exactMode: true,
    temporary: temporaryBeside(abs),
    mayRename: async () => {
      // Writing took a while, so check again right before the rename.
      assertSame(await hashOnDisk(abs), expected);
      await assertWritable();
      return true;
    },
  });
  if (written === null) throw new FileConflictError(await hashOnDisk(abs).catch(() => null));
  return bytes;
}

/**
 * Keeps the line ending at the end of the file. In a file with CRLF, that may be a single line feed, which the editor
 * doesn't know.
 */
function withLastLineEndOf(current: Buffer, bytes: Buffer): Buffer {
  const endsWithCrlf = (text: Buffer) => text.subarray(-2).equals(CRLF);
  const isOdd = current.includes(CRLF) && current.at(-1) === CRLF[1] && !endsWithCrlf(current);
  return isOdd && endsWithCrlf(bytes) ? Buffer.concat([bytes.subarray(0, -2), CRLF.subarray(1)]) : bytes;
}

async function readCurrent(abs: string): Promise<{ bytes: Buffer; mode: number }> {
  const found = await readRegular(abs).catch((error: unknown) => {
    throw error instanceof FileOpError && error.code === "NOT_FOUND" ? new FileConflictError(null) : error;
  });
  if ("size" in found)
    throw new FileOpError("NOT_EDITABLE", "The file is too large to be changed from Focus");
  return found;
}

async function hashOnDisk(abs: string): Promise<string> {
  return contentHash((await readCurrent(abs)).bytes);
}

function assertSame(hash: string, expected: string): void {
  if (hash !== expected) throw new FileConflictError(hash);
}

/** Throws if an editor would damage the file, for example because it isn't UTF-8. Doesn't check its size. */
function assertEditable(current: Buffer): void {
  const { readOnly } = decodeText(current, { limit: Number.POSITIVE_INFINITY });
  if (readOnly === "encoding")
    throw new FileOpError("NOT_EDITABLE", "The file is not UTF-8, so it is not changed from Focus");
  if (readOnly === "mixed") {
    const sentence = "The file mixes CRLF and LF line endings, so it is not changed from Focus";
    throw new FileOpError("NOT_EDITABLE", sentence);
  }
}
