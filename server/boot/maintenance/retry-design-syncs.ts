import { LIVE_SITE_CODE } from "../../../common/designs/sync-failure.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { ServerContext } from "../../api/context.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { bringPublishedDesign } from "../../sites/publish/bring-published.js";
import { followVersions } from "../../sites/publish/follow-versions.js";
import { undoInterruptedUploads } from "../../sites/repo/pending-uploads.js";
import type { ProjectBoard } from "../../store/board/board-store.js";

type DesignSync = Pick<ProjectBoard, "getCards" | "updateCard"> & {
  bring(cardId: string): Promise<{ pushed: boolean; reason?: string; code?: string }>;
};

/**
 * Uploads published designs that didn't reach the shared repository when they were published. Also updates cards with
 * what colleagues have published there.
 */
export async function retryAllDesignSyncs(ctx: ServerContext, signal?: AbortSignal): Promise<void> {
  try {
    await undoInterruptedUploads();
    const project = (await ctx.registry.listWithSlugs()).find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
    if (!project) return;
    const { slug } = project;
    const board = await ctx.getBoardManager(slug);
    const { fixed } = await retryDesignSyncs(
      {
        getCards: () => board.getCards(),
        updateCard: (id, patch) => board.updateCard(id, patch),
        // If this machine doesn't have the design's files, don't crawl the published site instead. Every machine of the
        // team tries this, and one of them has the files.
        bring: (cardId) => bringPublishedDesign(ctx, { slug, cardId }, { mayCrawl: false }),
      },
      signal,
    );
    if (fixed > 0) log("dna-retry", `synced ${fixed} design(s) to the repo`);
    if (!signal?.aborted) await followVersions(board);
  } catch (error) {
    logWarning("dna-retry", `pass failed: ${errorMessage(error)}`);
  }
}

export async function retryDesignSyncs(
  { getCards, updateCard, bring }: DesignSync,
  signal?: AbortSignal,
): Promise<{ retried: number; fixed: number }> {
  const cards = await getCards().catch(() => []);
  const failed = cards.filter(
    ({ dnaSyncFailure }) => dnaSyncFailure && dnaSyncFailure.code !== LIVE_SITE_CODE,
  );
  let fixed = 0;
  for (const { id, previewUrl, dnaSyncFailure } of failed) {
    if (!previewUrl || signal?.aborted) continue;
    try {
      const { pushed, code } = await bring(id);
      if (pushed) fixed += 1;
      // The design's site has gone live since then. Record that, so that the user who closes the card knows that the
      // design won't be uploaded by itself.
      else if (code === LIVE_SITE_CODE && dnaSyncFailure)
        await updateCard(id, { dnaSyncFailure: { ...dnaSyncFailure, code } });
    } catch {
      // The next pass tries this design again.
    }
  }
  return { retried: failed.length, fixed };
}
