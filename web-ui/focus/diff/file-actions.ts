/*
 * Decides which actions a diff offers for the whole file and for a hunk, and which file actions
 * need a question first. Unstaged and staged diffs offer Git steps, turn and session diffs offer
 * ways back to an earlier state, and the other kinds offer nothing. No file is changed here:
 * callers take the `kind` of a result and run the matching step.
 */
import type { RpcOutputs } from "../../kit/rpc.js";
import type { DiffKind } from "../model/tab-keys.js";

export type DiffTexts = RpcOutputs["focus"]["git"]["texts"];
export type FileActionKind = "stage" | "unstage" | "discard" | "delete" | "restore";
export type HunkActionKind = "stage" | "unstage" | "discard";

export interface FileAction {
  kind: FileActionKind;
  label: string;
}

const actions: Record<FileActionKind, FileAction> = {
  stage: { kind: "stage", label: "Stage file" },
  unstage: { kind: "unstage", label: "Unstage file" },
  discard: { kind: "discard", label: "Discard file" },
  delete: { kind: "delete", label: "Delete file" },
  restore: { kind: "restore", label: "Restore file" },
};

/**
 * Holds just the fields that describe the state of a file, so a caller can pass a plain object
 * without texts or hashes.
 */
type FileState = Pick<
  DiffTexts,
  | ("conflicted" | "indexId" | "originalExists" | "modifiedExists" | "binary" | "tooLarge" | "writable")
  | ("isRepository" | "isOlder" | "isUnchanged")
>;

/** Returns what can be done with the whole file of a diff. */
export function diffFileActions(compare: DiffKind, state: FileState): FileAction[] {
  // Comes first because these cases rule out all actions, whatever the later rules would allow.
  if (state.conflicted || state.isUnchanged || compare === "branch" || compare === "turnAt") return [];
  // A nested repository can be staged or unstaged, but is not offered for discarding, deleting or
  // restoring.
  if (state.isRepository) {
    if (compare === "unstaged") return [actions.stage];
    return compare === "staged" ? [actions.unstage] : [];
  }
  if (compare === "unstaged") {
    // Without an index entry Git has no version to go back to, so dropping the changes means
    // deleting the file.
    return [actions.stage, state.indexId === null ? actions.delete : actions.discard];
  }
  if (compare === "staged") return [actions.unstage];
  // A file that is older than the snapshot but isn't part of it looks new. The agent didn't create it, so don't offer
  // to delete it.
  if (!state.originalExists) return state.modifiedExists && !state.isOlder ? [actions.delete] : [];
  return state.writable && !state.binary && !state.tooLarge ? [actions.restore] : [];
}

/**
 * An empty list means that `hunkBarsExtension` adds nothing and that the header shows no note
 * about hunks.
 */
const hunkActions: Record<DiffKind, readonly HunkActionKind[]> = {
  unstaged: ["stage", "discard"],
  staged: ["unstage"],
  turn: ["discard"],
  session: ["discard"],
  branch: [],
  turnAt: [],
};

export function hunkActionsFor(compare: DiffKind): readonly HunkActionKind[] {
  return hunkActions[compare];
}

interface Question {
  message: string;
  title: string;
  confirmLabel: string;
}

/** Returns the question to ask before an action. Null if the action can be undone. */
export function questionOf(kind: FileActionKind, compare: DiffKind, path: string): Question | null {
  // Goes unused when an unstaged file is deleted, because that question gives Git as the reason.
  const period = compare === "turn" ? "the last turn" : "this session";
  switch (kind) {
    case "stage":
    case "unstage":
      return null;
    case "delete": {
      const reason =
        compare === "unstaged"
          ? "It is not tracked by Git, so it cannot be restored."
          : `It did not exist at the start of ${period}, and it cannot be restored.`;
      return { message: `Delete ${path}? ${reason}`, title: "Delete file", confirmLabel: "Delete" };
    }
    case "discard":
      return {
        message: `Discard every unstaged change to ${path}? They cannot be restored.`,
        title: "Discard changes",
        confirmLabel: "Discard",
      };
    case "restore":
      return {
        message: `Put ${path} back the way it was at the start of ${period}? Later changes cannot be restored.`,
        title: "Discard changes",
        confirmLabel: "Restore",
      };
  }
}
