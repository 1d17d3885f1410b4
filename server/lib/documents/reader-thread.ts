import { isMainThread, parentPort, workerData } from "node:worker_threads";
import { docxTextHere } from "./docx-text.js";

/** This file, for the one who starts the thread. */
export const readerThread = new URL(import.meta.url);

if (!isMainThread) {
  const { kind, bytes }: { kind: string; bytes: Uint8Array } = workerData;
  const text =
    kind === "pdf" ? await (await import("./pdf-text.js")).pdfTextHere(bytes) : docxTextHere(bytes);
  parentPort?.postMessage(text);
}
