import { base64OfFile } from "../../kit/base64.js";
import type { RpcInputs } from "../../kit/rpc.js";

export const SCOPE_FILE_ENDINGS = [".pdf", ".docx", ".md", ".markdown", ".txt"] as const;

const PDF = "application/pdf";
const WORD = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

export interface ScopeFile {
  upload: RpcInputs["sow"]["extract"]["upload"];
  /** The file itself, which is kept with the scope. */
  fileBase64: string;
  contentType: string;
}

export function isScopeFile({ name }: { name: string }): boolean {
  return SCOPE_FILE_ENDINGS.some((ending) => name.toLowerCase().endsWith(ending));
}

export async function readScopeFile(file: File): Promise<ScopeFile> {
  const { name: fileName } = file;
  const fileBase64 = await base64OfFile(file);
  if (/\.pdf$/i.test(fileName))
    return { upload: { kind: "pdf", fileName, base64: fileBase64 }, fileBase64, contentType: PDF };
  if (/\.docx$/i.test(fileName)) {
    const { readDocxText } = await import("../read-docx.js");
    const text = await readDocxText(file);
    return { upload: { kind: "text", fileName, text }, fileBase64, contentType: WORD };
  }
  const upload = { kind: "text" as const, fileName, text: await file.text() };
  return { upload, fileBase64, contentType: file.type || "text/plain" };
}
