// Records the stops of this process's event loop. Each line has the end of a stop, in milliseconds since 1970, and its
// length in milliseconds.
import { appendFileSync } from "node:fs";

const EVERY_MS = 2;
const WORTH_NOTING_MS = 10;

let last = performance.now();
export const watch = setInterval(() => {
  const now = performance.now();
  const stop = now - last - EVERY_MS;
  last = now;
  if (stop < WORTH_NOTING_MS) return;
  appendFileSync(process.env.BENCH_STOPS_FILE, `${Date.now()} ${stop.toFixed(1)}\n`);
  last = performance.now();
}, EVERY_MS);
