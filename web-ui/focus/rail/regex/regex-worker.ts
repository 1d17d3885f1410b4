import { type RegexRequest, runRegex } from "./run-regex.js";

/** A pattern can take for ever, and here it holds up nobody. */
self.addEventListener("message", ({ data }: MessageEvent<RegexRequest & { id: number }>) => {
  const { id, ...request } = data;
  self.postMessage({ id, result: runRegex(request) });
});
