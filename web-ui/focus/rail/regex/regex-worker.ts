import { type RegexRequest, runRegex } from "./run-regex.js";

/** Runs patterns in a worker, because one that never ends would block the page. */
self.addEventListener("message", ({ data }: MessageEvent<RegexRequest & { id: number }>) => {
  const { id, ...request } = data;
  self.postMessage({ id, result: runRegex(request) });
});
