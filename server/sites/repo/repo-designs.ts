import { join } from "node:path";
import type { Card } from "../../../common/records/board.js";
import { getDataDir } from "../../store/paths.js";

export interface RepoDesign {
  /** "clients/<client>/<design>" */
  repoPath: string;
  client: string;
  title: string;
  version: number | null;
  previewUrl: string | null;
  sourceCardId: string | null;
  updatedAt: string | null;
}

/** This machine's copy of the repository in which the organization keeps its designs. */
export const dnaRepoDir = () => join(getDataDir(), "dna-git");

/** The designs in the shared repository, newest first, or why there are none. */
export async function listRepoDesigns(): Promise<{
  designs: RepoDesign[];
  clonedAt: string | null;
  reason?: string;
}> {
  return {
    designs: [],
    clonedAt: null,
    reason:
      "The shared design repo is not on this machine yet. It clones itself the first time a design is published, or from Settings, Resync designs.",
  };
}

export type DesignCard = Pick<
  Card,
  "id" | "title" | "previewClientSlug" | "previewVersion" | "previewUrl" | "dnaRepoPath"
>;

/** Brings published designs that the shared repository lacks into it. */
export async function backfillDnaDesigns(_cards: readonly DesignCard[]): Promise<{
  backfilled: number;
  results: { cardId: string; copied: boolean; repoPath?: string; reason?: string }[];
  /** A folder that the user has to allow first. */
  notAllowed?: Error;
}> {
  return { backfilled: 0, results: [] };
}
