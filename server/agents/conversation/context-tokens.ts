import { stat } from "node:fs/promises";
import { lastEntries } from "./read-entries.js";

const knownTokens = new Map<string, { size: number; changedAtMs: number; tokens: number | null }>();

/**
 * Returns how many tokens the agent last read from its cache, which is about the size of the conversation's context.
 * Null if unknown. Reads a file again only after it has changed.
 */
export async function contextTokensOf(transcript: string): Promise<number | null> {
  try {
    const { size, mtimeMs: changedAtMs } = await stat(transcript);
    const known = knownTokens.get(transcript);
    if (known?.size === size && known.changedAtMs === changedAtMs) return known.tokens;
    const entries = await lastEntries(transcript);
    const tokens = entries.findLast(({ use }) => use?.cacheReadTokens != null)?.use?.cacheReadTokens ?? null;
    knownTokens.set(transcript, { size, changedAtMs, tokens });
    return tokens;
  } catch {
    knownTokens.delete(transcript);
    return null;
  }
}
