import { localOrderBugLog, mergeBugLog, sameBugEntries } from "../../agents/memory/bug-log.js";
import { mergeVoxbury } from "../../agents/memory/knowledge-file.js";
import { mergeMemoryLog } from "../../agents/memory/memory-log.js";
import { guardMergeResult } from "../../agents/memory/merge-memory-file.js";
import { isBugLogPath } from "../../agents/memory/synced-paths.js";
import type { MergedText } from "./decide.js";

/** Merges two texts by the rules of the file's format. Null if it has no rules, or if merging fails. */
export async function mergeTexts(key: string, local: string, remote: string): Promise<MergedText | null> {
  if (isBugLogPath(key)) {
    const text = guardMergeResult(await mergeBugLog(local, remote), local, remote);
    if (text === null) return null;
    const isLocal = await sameBugEntries(text, local);
    return { text, isLocal, isRemote: await sameBugEntries(text, remote) };
  }
  const merge = mergeOf(key);
  const text = merge && guardMergeResult(merge(local, remote), local, remote);
  return text === null ? null : { text, isLocal: text === local, isRemote: text === remote };
}

function mergeOf(key: string): ((local: string, remote: string) => string | null) | null {
  if (key.endsWith(".skerrow/memory.md")) return mergeMemoryLog;
  return key.endsWith(".skerrow/voxbury.md") ? mergeVoxbury : null;
}

/**
 * Returns the text as it must be written to the file. A bug log keeps its own order, so that its diff only shows the
 * changed rows.
 */
export function inLocalForm(key: string, local: string | null, text: string): Promise<string> | string {
  return local !== null && isBugLogPath(key) ? localOrderBugLog(local, text) : text;
}
