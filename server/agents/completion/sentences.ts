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
  const names = nameList(files);
  return files.length === 1
    ? `1 new file in the card's worktree was never committed: ${names}. Include it in the card's work, or complete ` +
        `without it and it stays in ${workspace}.`
    : `${files.length} new files in the card's worktree were never committed: ${names}. Include them in the card's ` +
        `work, or complete without them and they stay in ${workspace}.`;
}
