/*
 * Reads a chosen scope document into two forms: what is uploaded for extraction, and the original
 * file that is stored with the scope. The content type, which is mostly decided by the file's
 * ending, selects the path: a PDF is uploaded whole, while Word and other files are uploaded as
 * text.
 */
import { base64OfFile } from "../../kit/base64.js";
import type { RpcInputs } from "../../kit/rpc.js";

export const SCOPE_FILE_ENDINGS = [".pdf", ".docx", ".md", ".markdown", ".txt"] as const;

const PDF = "application/pdf";
const WORD = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

/** The document's own file, which is stored with the scope. */
export interface StoredScopeFile {
  fileBase64: string;
  contentType: string;
}

export interface ScopeFile {
  upload: RpcInputs["sow"]["extract"]["upload"];
  stored: StoredScopeFile;
}

/**
 * Ignores case, so "Scope.PDF" is accepted.
 */
export function isScopeFile({ name }: { name: string }): boolean {
  return SCOPE_FILE_ENDINGS.some((ending) => name.toLowerCase().endsWith(ending));
}

export async function readScopeFile(file: File): Promise<ScopeFile> {
  const { name: fileName } = file;
  const stored = await storedScopeFile(file);
  // The upload reuses the base64 made for storing, so the file is encoded only once.
  if (stored.contentType === PDF)
    return { upload: { kind: "pdf", fileName, base64: stored.fileBase64 }, stored };
  if (stored.contentType === WORD) {
    // Imported on demand, so the Word reader is loaded only when a Word file is read.
    const { readDocxText } = await import("../read-docx.js");
    return { upload: { kind: "text", fileName, text: await readDocxText(file) }, stored };
  }
  return { upload: { kind: "text", fileName, text: await file.text() }, stored };
}

export async function storedScopeFile(file: File): Promise<StoredScopeFile> {
  return { fileBase64: await base64OfFile(file), contentType: contentTypeOf(file) };
}

function contentTypeOf({ name, type }: File): string {
  // The ending wins over the type that the browser reports, which can be empty. A "notes.md"
  // without a type becomes "text/plain".
  if (/\.pdf$/i.test(name)) return PDF;
  return /\.docx$/i.test(name) ? WORD : type || "text/plain";
}
