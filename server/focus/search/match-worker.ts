import { Worker } from "node:worker_threads";
import { MATCH_TEXT_MAX, type SearchMatch } from "./types.js";

/**
 * The worker's script. Searches the texts that it receives for a regular expression. Must be plain JavaScript, because
 * it isn't compiled.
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

/**
 * Runs a regular expression in its own thread, because some never finish and only a thread can be stopped in the
 * middle.
 */
export class MatchWorker {
  private readonly worker: Worker;

  constructor({ source, flags }: RegExp) {
    const workerData = { source, flags, shown: MATCH_TEXT_MAX };
    this.worker = new Worker(SCRIPT, { eval: true, workerData, execArgv: [], env: {} });
    this.worker.unref();
  }

  /** Returns the matches in each text, at most `wanted` in total. Null if the signal was aborted first. */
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
