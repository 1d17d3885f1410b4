import { counted } from "../../kit/counted.js";

/** What came of bringing published designs back into the repository. */
export function resyncText(
  copied: number,
  results: readonly { copied: boolean }[],
): { text: string; isWhole: boolean } {
  const missing = results.filter((result) => !result.copied).length;
  const rest = missing > 0 ? ` (${missing} skipped/failed)` : "";
  const text = `Resynced ${counted(copied, "design")} from Pages${rest}.`;
  return { text, isWhole: copied > 0 || missing === 0 };
}
