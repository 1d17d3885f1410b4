import type { LandBlocked, MergeBackResult } from "../git/results.js";

const SHOWN_NAMES = 5;

/** The first few names, and how many more there are. */
function nameList(names: readonly string[]): string {
  const shown = names.slice(0, SHOWN_NAMES).join(", ");
  return names.length > SHOWN_NAMES ? `${shown} and ${names.length - SHOWN_NAMES} more` : shown;
}

/** The first line that says something; null when none does. */
export function firstLine(text: string | undefined): string | null {
  return (
    text
      ?.split("\n")
      .find((line) => line.trim())
      ?.trim() ?? null
  );
}

/** Says why a card's work did not reach its base, and what helps. */
export function mergeFailureText({
  landBlocked,
  notFastForward,
  checkoutNotReady,
  branchName,
  error,
}: MergeBackResult): string {
  if (landBlocked) return describeBlockedLanding(landBlocked);
  const reason = firstLine(error) ?? "unknown error";
  if (checkoutNotReady) return `${reason} Then complete again.`;
  return notFastForward ? `${reason} Complete again.` : `Merging ${branchName} failed: ${reason}`;
}

function describeBlockedLanding({ base, checkout, files, clashing, carryError }: LandBlocked): string {
  const named = files.length > 0 ? ` (${nameList(files)})` : "";
  const blocked =
    `'${base}' is checked out at ${checkout}, and the card's work would overwrite uncommitted changes ` +
    `there${named}.`;
  if (carryError) return `${blocked} The carry stopped: ${carryError}`;
  const clash = clashing.length > 0 ? ` Carrying them over would clash in ${nameList(clashing)}.` : "";
  return `${blocked}${clash} Commit or stash them, then complete again.`;
}

export function newFilesText(files: readonly string[], workspace: string): string {
  return files.length === 1
    ? `${neverCommitted(files)} Include it in the card's work, or complete without it and it stays in ${workspace}.`
    : `${neverCommitted(files)} Include them in the card's work, or complete without them and they stay in ${workspace}.`;
}

/** For an agent that completes another card: its tool offers no such choice, and it can do more. */
export function newFilesTextForAgent(files: readonly string[], workspace: string): string {
  const them = files.length === 1 ? "it" : "them";
  return `${neverCommitted(files)} Commit ${them} in ${workspace}, then complete the card again.`;
}

function neverCommitted(files: readonly string[]): string {
  const what = files.length === 1 ? "1 new file" : `${files.length} new files`;
  const were = files.length === 1 ? "was" : "were";
  return `${what} in the card's worktree ${were} never committed: ${nameList(files)}.`;
}
