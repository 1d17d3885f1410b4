/*
 * Turns the plan and the result of a Skerrow removal into text, and decides whether the project
 * still has something to show about it. changeLines is the base for the plan: planSummary counts
 * its lines, so the list and the number in the sentence agree. The latest outcome is shared
 * through a context.
 */
import { createContext, type Dispatch, type SetStateAction, use } from "react";
import { counted } from "../../../kit/counted.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import type { ProjectRecord } from "../groups.js";

type Removal = RpcOutputs["project"]["removeSkerrow"];
export type RemovalPlan = Removal["plan"];

export interface RemovalOutcome {
  plan: RemovalPlan | null;
  /** The result of the removal, with the path of its backup. */
  text: string | null;
}

/**
 * The panel keeps the result, because after the removal there is nothing left in the project that the result could be
 * read from.
 */
export const KeptRemoval = createContext<[RemovalOutcome, Dispatch<SetStateAction<RemovalOutcome>>]>([
  { plan: null, text: null },
  () => {},
]);

export function useHasSkerrow({ id }: ProjectRecord): boolean {
  const [{ plan }] = use(KeptRemoval);
  // False while the status is loading or if it can't be read, because data is undefined then.
  const isInstalled = rpc.project.skerrowStatus.useQuery({ slug: id }).data?.installed === true;
  // A kept plan counts too. Without it, this would turn false as soon as the removal succeeded,
  // although its result is still to be read.
  return isInstalled || plan !== null;
}

export function changeLines(plan: RemovalPlan): string[] {
  const { hooksToRemove, editClaudeMd, rulesToDelete, deleteSkerrow } = plan;
  // Conditions that don't hold leave `false` in the list, which the filter takes out. All hooks
  // together make one line, but each rule file has its own.
  return [
    hooksToRemove > 0 && `Remove ${counted(hooksToRemove, "Skerrow hook")} from .claude/settings.json`,
    editClaudeMd && "Remove the Skerrow section from CLAUDE.md",
    ...rulesToDelete.map((file) => `Delete ${file}`),
    deleteSkerrow && "Delete the .skerrow directory",
  ].filter((line) => line !== false);
}

export function planSummary(plan: RemovalPlan): string {
  const count = changeLines(plan).length;
  // Decided by the changes alone, so a plan that just leaves files alone also gets this text.
  if (count === 0) return "Skerrow is not installed in this project. Nothing to remove.";
  const left = plan.leftAlone.length;
  const rest = left > 0 ? `, and leave ${counted(left, "file")} for you` : "";
  return `Migrate this project's knowledge, then make ${counted(count, "change")}${rest}.`;
}

type RemovalResult = Pick<
  Removal,
  "applied" | "reason" | "migratedSnippets" | "refusedSnippets" | "backupDir"
>;

export function removalText(removal: RemovalResult): string {
  const { applied, reason, migratedSnippets, refusedSnippets, backupDir } = removal;
  // An empty reason falls back to the general text too, not just null.
  if (!applied) return reason || "Nothing was removed.";
  // Worded for zero as well, but added below just when something was refused.
  const refused =
    refusedSnippets === 1
      ? " 1 snippet was refused because an admin removed it from the brain."
      : ` ${refusedSnippets} snippets were refused because an admin removed them from the brain.`;
  return `Removed. ${counted(migratedSnippets ?? 0, "snippet")} migrated.${refusedSnippets > 0 ? refused : ""}${backupDir ? ` Backup: ${backupDir}` : ""}`;
}
