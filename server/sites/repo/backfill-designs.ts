import { clientSlugFromTitle } from "../../../common/designs/slugs.js";
import type { DnaPushResult } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import { errorMessage } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { copyDesignIntoRepo, type DnaPushInput, repoPathOfInput } from "./copy-design.js";
import { withDesignRepo } from "./design-repo.js";
import { localOutputOf } from "./push-design.js";
import { bringDesignIntoRepo } from "./recover-design.js";

export type DesignCard = Pick<
  Card,
  | "id"
  | "title"
  | "previewClientSlug"
  | "previewVersion"
  | "previewUrl"
  | "dnaRepoPath"
  | "dnaRepoUrl"
  | "dnaOutputSlug"
>;

export interface DesignResult {
  cardId: string;
  title: string;
  copied: boolean;
  /** Empty where the design has no place. */
  repoPath: string;
  reason?: string;
}

export interface Backfill {
  backfilled: number;
  results: DesignResult[];
  /** A folder that the user has to allow first. */
  notAllowed?: FolderNotTrustedError;
}

/** Brings published designs that the shared repository lacks into it. */
export async function backfillDnaDesigns(
  cards: readonly DesignCard[],
  bring: typeof bringDesignIntoRepo = bringDesignIntoRepo,
): Promise<Backfill> {
  const results: DesignResult[] = [];
  const done = () => ({ backfilled: results.filter(({ copied }) => copied).length, results });
  for (const card of cards) {
    const { id: cardId, title, previewUrl } = card;
    // The address alone is that of a site with its own repository.
    if (!previewUrl || card.dnaRepoPath || card.dnaRepoUrl) continue;
    const clientSlug = card.previewClientSlug || clientSlugFromTitle(title);
    if (!clientSlug) {
      const reason = "no client slug could be resolved from the card or its title";
      results.push({ cardId, title, copied: false, repoPath: "", reason });
      continue;
    }
    try {
      const input = { cardId, clientSlug, title, version: card.previewVersion ?? null, previewUrl };
      const { pushed, repoPath, reason }: DnaPushResult = await bring({
        ...input,
        outputSlug: card.dnaOutputSlug,
      });
      results.push({ cardId, title, copied: pushed, repoPath, ...(reason && { reason }) });
    } catch (error) {
      if (error instanceof FolderNotTrustedError) return { ...done(), notAllowed: error };
      results.push({ cardId, title, copied: false, repoPath: "", reason: errorMessage(error) });
    }
  }
  return done();
}

export interface DesignBatch {
  pushed: number;
  committed: boolean;
  results: DesignResult[];
}

/** Copies many designs of this machine in one commit. Only a refusal of folder trust is thrown. */
export async function pushDesignBatch(
  inputs: readonly (DnaPushInput & { outputSlug?: string | null })[],
): Promise<DesignBatch> {
  let results: DesignResult[] = [];
  try {
    return await withDesignRepo(async (repo) => {
      for (const { outputSlug, ...input } of inputs) {
        const { cardId, title } = input;
        const source = await localOutputOf(input, outputSlug);
        const { code: _, ...copy } = source
          ? await copyDesignIntoRepo(repo.dir, input, source)
          : {
              copied: false,
              repoPath: repoPathOfInput(input),
              reason: "no local output on this machine",
              code: undefined,
            };
        results.push({ cardId, title, ...copy });
      }
      const paths = results.filter(({ copied }) => copied).map(({ repoPath }) => repoPath);
      const committed =
        paths.length > 0 && (await repo.commit(paths, `backfill ${paths.length} DNA designs`));
      await repo.push();
      return { pushed: committed ? paths.length : 0, committed, results };
    });
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    const reason = errorMessage(error);
    if (results.length === 0)
      results = inputs.map(({ cardId, title }) => ({ cardId, title, copied: false, repoPath: "", reason }));
    return {
      pushed: 0,
      committed: false,
      results: results.map((result) => (result.copied ? { ...result, copied: false, reason } : result)),
    };
  }
}
