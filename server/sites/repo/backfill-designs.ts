import type { DnaPushResult } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import { errorMessage } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { isOfOtherRepo } from "./other-repo.js";

export type DesignCard = Pick<Card, "id" | "title" | "previewUrl" | "dnaRepoPath" | "dnaRepoUrl">;

export interface DesignResult {
  cardId: string;
  title: string;
  copied: boolean;
  /** Empty if the design isn't in the repository. */
  repoPath: string;
  reason?: string;
}

export interface Backfill {
  backfilled: number;
  results: DesignResult[];
  /** The error if the user has to allow a folder first. The remaining designs were then not tried. */
  notAllowed?: FolderNotTrustedError;
}

/** Adds the published designs that the shared repository lacks. */
export async function backfillDnaDesigns(
  cards: readonly DesignCard[],
  bring: (cardId: string) => Promise<DnaPushResult>,
): Promise<Backfill> {
  const results: DesignResult[] = [];
  const done = () => ({ backfilled: results.filter(({ copied }) => copied).length, results });
  for (const { id: cardId, title, previewUrl, dnaRepoPath, dnaRepoUrl } of cards) {
    if (!previewUrl || dnaRepoPath || isOfOtherRepo(dnaRepoUrl)) continue;
    try {
      const { pushed, repoPath, reason } = await bring(cardId);
      results.push({ cardId, title, copied: pushed, repoPath, ...(reason && { reason }) });
    } catch (error) {
      if (error instanceof FolderNotTrustedError) return { ...done(), notAllowed: error };
      results.push({ cardId, title, copied: false, repoPath: "", reason: errorMessage(error) });
    }
  }
  return done();
}
