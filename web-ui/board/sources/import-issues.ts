/*
 * Filters the listed issues by a search text and words the result of an import.
 */
import { counted } from "../../kit/counted.js";
import type { RpcOutputs } from "../../kit/rpc.js";

type Issue = RpcOutputs["integrations"]["listIssues"]["tasks"][number];

/**
 * Matches the id or the title, ignoring case. An empty or blank search returns every issue,
 * because each string includes the empty string.
 */
export function matchingIssues(issues: readonly Issue[], search: string): readonly Issue[] {
  const text = search.trim().toLowerCase();
  return issues.filter(({ id, title }) =>
    [id, title].some((part) => String(part).toLowerCase().includes(text)),
  );
}

/**
 * Returns a summary such as "Imported 2 tasks · 1 already imported · 1 failed. Enhancing prompts in the background…".
 */
export function importSummary(result: RpcOutputs["integrations"]["importTasks"]): string {
  const { created, skipped, failed, enhancing } = result;
  const count = created.length;
  // The first part is always present, so 0 created and 4 skipped gives "Nothing imported · 4
  // already imported".
  const parts = [
    count > 0 ? `Imported ${counted(count, "task")}` : "Nothing imported",
    ...(skipped > 0 ? [`${skipped} already imported`] : []),
    ...(failed.length > 0 ? [`${failed.length} failed`] : []),
  ];
  return parts.join(" · ") + (enhancing ? ". Enhancing prompts in the background…" : "");
}
