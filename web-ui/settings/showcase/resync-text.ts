import { counted } from "../../kit/counted.js";

/** Returns the result of copying published designs back into the repository, as a text for the user. */
export function resyncText(
  copied: number,
  results: readonly { copied: boolean }[],
): { text: string; isWhole: boolean } {
  const missing = results.filter((result) => !result.copied).length;
  const rest = missing > 0 ? ` (${missing} skipped/failed)` : "";
  const text = `Resynced ${counted(copied, "design")} from Pages${rest}.`;
  return { text, isWhole: copied > 0 || missing === 0 };
}
