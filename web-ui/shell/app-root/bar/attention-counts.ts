import type { AttentionCounts } from "../frame.js";

const NOT_KNOWN: AttentionCounts = { dev: 0, coworker: null, inbox: null, sites: null };

export function useAttentionCounts(): AttentionCounts {
  return NOT_KNOWN;
}
