import { Worker } from "node:worker_threads";
import { MATCH_TEXT_MAX, type SearchMatch } from "./types.js";

/**
 * Looks for an expression in the texts that it is sent. Plain JavaScript, since it runs as it stands here, from the
 * sources as well as from the built program.
 */
const SCRIPT = `
const { parentPort, workerData } = require("node:worker_threads");
const { source, flags, shown } = workerData;
const regex = new RegExp(source, flags);
parentPort.on("message", ({ files, wanted }) => {
  let left = wanted;
  parentPort.postMessage(
    files.map((bytes) => {
      const matches = matchesIn(Buffer.from(bytes), left);
      left -= matches.length;
      return matches;
    }),
  );
});
function matchesIn(bytes, most) {
  if (bytes.subarray(0, 8192).includes(0)) return [];
  const lines = bytes.toString("utf8").split(/\\r?\\n/);
  if (lines.length > 1 && lines.at(-1) === "") lines.pop();
  const matches = [];
  for (const [index, whole] of lines.entries()) {
    if (matches.length >= most) break;
    regex.lastIndex = 0;
    if (!regex.test(whole)) continue;
    regex.lastIndex = 0;
    const text = whole.slice(0, shown);
    const found = [...text.matchAll(regex)].filter(([word]) => word !== "");
    matches.push({ line: index + 1, text, ranges: found.map((at) => [at.index, at.index + at[0].length]) });
  }
  return matches;
}`;

/** An expression can take for ever, and only a thread of its own can be ended in the middle of it. */
export class MatchWorker {
  private readonly worker: Worker;

  constructor({ source, flags }: RegExp) {
    const workerData = { source, flags, shown: MATCH_TEXT_MAX };
    this.worker = new Worker(SCRIPT, { eval: true, workerData, execArgv: [], env: {} });
    this.worker.unref();
  }

  /** The matches in each text, `wanted` at the most; null when the signal fired first. */
  match(texts: readonly Buffer[], wanted: number, signal: AbortSignal): Promise<SearchMatch[][] | null> {
    return new Promise((resolve, reject) => {
      const end = () => {
        signal.removeEventListener("abort", stop);
        this.worker.removeAllListeners();
      };
      const stop = () => {
        end();
        resolve(null);
      };
      if (signal.aborted) {
        stop();
        return;
      }
      signal.addEventListener("abort", stop, { once: true });
      this.worker.once("message", (matches: SearchMatch[][]) => {
        end();
        resolve(matches);
      });
      this.worker.once("error", (error) => {
        end();
        reject(error);
      });
      this.worker.postMessage({ files: texts, wanted });
    });
  }

  async close(): Promise<void> {
    await this.worker.terminate();
  }
}
