import { basename } from "node:path/posix";
import { parseJson } from "../../../common/json.js";
import { mergeBugLog } from "./bug-log.js";
import { mergeVoxbury } from "./knowledge-file.js";
import { mergeMemoryLog } from "./memory-log.js";

/** Merges two versions of a memory file by the rules of its format. Null if they can't be merged. */
export async function mergeMemoryFile(path: string, a: string, b: string): Promise<string | null> {
  return guardMergeResult(await mergeByFormat(basename(path.replaceAll("\\", "/")), a, b), a, b);
}

/** Returns the result of a merge. Null if the merge failed, or would empty a file that had content. */
export function guardMergeResult(result: string | null, a: string, b: string): string | null {
  return result !== null && !result.trim() && (a + b).trim() ? null : result;
}

async function mergeByFormat(name: string, a: string, b: string): Promise<string | null> {
  if (name === "buglog.json") return mergeBugLog(a, b);
  if (name === "memory.md") return mergeMemoryLog(a, b);
  const united = (name === "voxbury.md" ? mergeVoxbury(a, b) : null) ?? uniteLines(a, b);
  return name.endsWith(".json") && isJson(a) && !isJson(united) ? null : united;
}

function uniteLines(a: string, b: string): string {
  const known = new Set(a.split(/\r?\n/));
  const added = b.split(/\r?\n/).filter((line) => line.trim() && !known.has(line));
  if (added.length === 0) return a;
  const kept = a.trimEnd();
  return `${[...(kept ? [kept] : []), ...added].join("\n")}\n`;
}

function isJson(text: string): boolean {
  return parseJson(text) !== undefined;
}
