/*
 * Importing this module on the main thread only yields its address; run as a worker, it does the
 * requested work and posts back one string.
 */
import { isMainThread, parentPort, workerData } from "node:worker_threads";
import { wordFileText } from "../../../common/documents/word-file.js";

/** The address of this file, for starting the thread. */
export const readerThread = new URL(import.meta.url);

if (!isMainThread) {
  const { kind, bytes }: { kind: string; bytes: Uint8Array } = workerData;
  parentPort?.postMessage(await workOn(kind, bytes));
}

async function workOn(kind: string, bytes: Uint8Array): Promise<string> {
  if (kind === "pdf") return (await import("./pdf-text.js")).pdfTextSync(bytes);
  if (kind === "word") return (await import("./pack-word.js")).packWordSync(bytes);
  // Any kind other than "pdf" and "word" is read as a Word file.
  return wordFileText(bytes);
}
