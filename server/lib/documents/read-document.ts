import { buffer } from "node:stream/consumers";
import { Worker } from "node:worker_threads";

/**
 * "pdf" and "docx" return the text of such a file. "word" creates a Word document from a text and returns it as base64.
 */
export type DocumentKind = "pdf" | "docx" | "word";

const MAX_MEMORY_BYTES = 1024 ** 3;
const CHECK_EVERY_MS = 100;

/**
 * Reads or creates a document: takes base64 from standard input, and prints the result as one line of JSON. Prints
 * nothing if that fails. The work runs in a second thread, so that the main thread can end the process if the document
 * fills the memory.
 */
export async function readDocument(kind: string): Promise<void> {
  const input = (await buffer(process.stdin)).toString("latin1");
  const { readerThread } = await import("./reader-thread.js");
  const bytes = new Uint8Array(Buffer.from(input, "base64"));
  const thread = new Worker(readerThread, { workerData: { kind, bytes }, stdout: true, stderr: true });
  setInterval(() => {
    if (process.memoryUsage.rss() > MAX_MEMORY_BYTES) process.exit(1);
  }, CHECK_EVERY_MS).unref();
  const text = await new Promise<unknown>((resolve) => {
    thread.once("message", resolve);
    thread.once("error", () => resolve(null));
    thread.once("exit", () => resolve(null));
  });
  if (typeof text !== "string") process.exit(1);
  process.stdout.write(`${JSON.stringify({ text })}\n`, () => process.exit(0));
}
