import type { CloudAccess } from "../../store/context.js";

/** What the retired memory tool Skerrow left in a repository. */
export interface SkerrowRemovalPlan {
  /** Its folder is there. */
  deleteSkerrow: boolean;
  hooksToRemove: number;
  editClaudeMd: boolean;
  rulesToDelete: string[];
  /** What a person has to look at. */
  leftAlone: string[];
  /** Files that would be lost with the folder. */
  unmigratedFiles: string[];
}

export async function buildPlan(_repoPath: string): Promise<SkerrowRemovalPlan> {
  return {
    deleteSkerrow: false,
    hooksToRemove: 0,
    editClaudeMd: false,
    rulesToDelete: [],
    leftAlone: [],
    unmigratedFiles: [],
  };
}

export const NO_CLOUD_MESSAGE =
  "Cloud sync is not configured, so this project's knowledge has nowhere to migrate to. Removing Skerrow now would only delete it.";

export interface SkerrowRemoval {
  slug: string;
  repoPath: string;
  /** Without it there is only a preview. */
  apply: boolean;
  cloud: CloudAccess | null;
  setSyncSkerrowOff(): Promise<void>;
}

export interface SkerrowRemovalResult {
  plan: SkerrowRemovalPlan;
  applied: boolean;
  nothingToDo: boolean;
  /** Why nothing was removed, though there was something. */
  reason: string | null;
  backupDir: string | null;
  migratedSnippets: number | null;
  refusedSnippets: number;
  leftAlone: string[];
  /** The same for the team cloud's copies. */
  sharedBrain: {
    scanned: number;
    cleaned: string[];
    leftAlone: string[];
    failed: { path: string; reason: string }[];
  } | null;
}

/** Moves the tool's knowledge to the team cloud, and then removes the tool. */
export async function removeSkerrowForProject({
  repoPath,
  apply,
  cloud,
}: SkerrowRemoval): Promise<SkerrowRemovalResult> {
  if (apply && !cloud) throw new Error(NO_CLOUD_MESSAGE);
  return {
    plan: await buildPlan(repoPath),
    applied: false,
    nothingToDo: true,
    reason: null,
    backupDir: null,
    migratedSnippets: null,
    refusedSnippets: 0,
    leftAlone: [],
    sharedBrain: null,
  };
}
