import type { BrainLogEntry } from "../../../../common/records/brain-log.js";
import { counted } from "../../../kit/counted.js";
import { dayTimeText } from "../../../shell/dates.js";

export const NOT_A_MEMBER = "Only a member of its department can change this entry.";

/**
 * Returns the result of a removal as a text. `canReturn` is the number of entries that had no email or document to
 * block.
 */
export function removalResultText(isErased: boolean, count: number, canReturn: number): string {
  const entries = `${count.toLocaleString()} entries`;
  if (!isErased)
    return count === 1
      ? "Removed. Copies of it are blocked."
      : `${entries} are removed. Copies of them are blocked.`;
  if (count === 1)
    return `The text is erased.${canReturn > 0 ? " Nothing was blocked, so the same fact can return." : ""}`;
  const returning =
    canReturn > 0
      ? ` ${canReturn} of them had no email or document to block, so the same facts can return.`
      : "";
  return `The text of ${entries} is erased.${returning}`;
}

/** Used if the result of the first attempt is unknown, and the next attempt no longer finds the entries. */
export const goneSentence = (count: number) =>
  count === 1
    ? "The entry is no longer in the brain."
    : `${count.toLocaleString()} entries are no longer in the brain.`;

/** Says which emails and documents an erasure blocks. `bare` is the number of entries that came from neither. */
export function sourceSentence(count: number, bare: number): string {
  if (bare === 0) return `${count === 1 ? "Its" : "Their"} emails and documents are always blocked.`;
  if (count === 1)
    return "This entry has no email or document, so nothing is blocked and the same fact can return.";
  const rest =
    bare === 1
      ? "has none, so nothing is blocked for it and that fact can return."
      : "have none, so nothing is blocked for them and those facts can return.";
  return `The emails and documents of these entries are always blocked. ${bare} of the ${count} entries ${rest}`;
}

export const eraseCaveats = [
  "The same fact can return from another email or a session.",
  "Backups keep a copy for up to 12 months.",
  "The original email or document is not touched.",
  "The computer that loaded it keeps the title in its own log file.",
  "The log can keep a refused line of the same fact from another email for up to 180 days.",
  "The text of a session can stay in the database. No screen or search shows it.",
  "Older entries that this one replaced are erased too.",
];

export const isEraseWord = (text: string) => text.trim().toLowerCase() === "erase";

export function removalLine({ removed }: Pick<BrainLogEntry, "removed">): string {
  const by = removed?.by
    ? `Removed by ${removed.by}`
    : removed?.at
      ? "Removed, name not recorded"
      : "Removed, time and name not recorded";
  const stopped = removed?.stopped ?? 0;
  const copies = stopped > 0 && `stopped ${counted(stopped, "copy", "copies")}`;
  return [by, removed?.at && dayTimeText(removed.at), copies].filter(Boolean).join(" · ");
}
