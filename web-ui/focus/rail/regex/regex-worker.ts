import { type RegexRequest, runRegex } from "./run-regex.js";

/** A pattern can run forever. In a worker, it doesn't block the page. */
self.addEventListener("message", ({ data }: MessageEvent<RegexRequest & { id: number }>) => {
  const { id, ...request } = data;
  self.postMessage({ id, result: runRegex(request) });
});
