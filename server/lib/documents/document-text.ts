import { isObject, parseJson } from "../../../common/json.js";
import { runProcess } from "../process/run-process.js";
import { untilServerStops } from "../process/until-server-stops.js";
import { cliInvocation } from "../self-invocation.js";
import type { DocumentKind } from "./read-document.js";

const LIMIT_MS = 60_000;
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;

const UNREADABLE = {
  pdf: "The PDF could not be read. Export it again or upload the source document.",
  docx: "The DOCX has no document body.",
};

/**
 * Returns the text of a PDF, with a block for each page that has any. Stops at a length that is enough for every use.
 */
export function pdfText(bytes: Uint8Array, signal?: AbortSignal): Promise<string> {
  return documentText("pdf", bytes, signal);
}

export function docxText(bytes: Uint8Array, signal?: AbortSignal): Promise<string> {
  return documentText("docx", bytes, signal);
}

/**
 * Reads the document in a process of its own, because even a small file can keep the reader busy for minutes and fill
 * the memory.
 */
async function documentText(kind: "pdf" | "docx", bytes: Uint8Array, signal?: AbortSignal): Promise<string> {
  const text = await workOnDocument(kind, bytes, signal);
  if (text === null) throw new Error(UNREADABLE[kind]);
  return text;
}

/**
 * Reads or creates a document in another process. Returns its text, or the new Word document as base64. Null if that
 * fails.
 */
export async function workOnDocument(
  kind: DocumentKind,
  bytes: Uint8Array,
  signal?: AbortSignal,
): Promise<string | null> {
  signal?.throwIfAborted();
  const { exec, args, env } = cliInvocation();
  const { stdout } = await untilServerStops(signal, (stop) =>
    runProcess(exec, [...args, "read-document", kind], {
      input: Buffer.from(bytes).toString("base64"),
      env: { ...process.env, ...env },
      timeoutMs: LIMIT_MS,
      maxBytes: MAX_ANSWER_BYTES,
      signal: stop,
    }),
  );
  signal?.throwIfAborted();
  const answer = parseJson(stdout);
  return isObject(answer) && typeof answer.text === "string" ? answer.text : null;
}
