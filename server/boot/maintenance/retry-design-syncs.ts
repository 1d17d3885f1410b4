import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { AgentsContext } from "../../agents/context.js";
import type { ServerContext } from "../../api/context.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";

type DesignSync = Pick<ProjectBoard, "getCards" | "updateCard"> & {
  recover: AgentsContext["designs"]["recoverDesignFromPages"];
};

/** Brings published designs into the shared repository that did not get there when they were published. */
export async function retryAllDesignSyncs(ctx: ServerContext, signal?: AbortSignal): Promise<void> {
  try {
    const project = (await ctx.registry.listWithSlugs()).find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
    if (!project) return;
    const board = await ctx.getBoardManager(project.slug);
    const { fixed } = await retryDesignSyncs(
      {
        getCards: () => board.getCards(),
        updateCard: (id, patch) => board.updateCard(id, patch),
        recover: ctx.designs.recoverDesignFromPages,
      },
      signal,
    );
    if (fixed > 0) log("dna-retry", `synced ${fixed} design(s) to the repo`);
  } catch (error) {
    logWarning("dna-retry", `pass failed: ${errorMessage(error)}`);
  }
}

export async function retryDesignSyncs(
  { getCards, updateCard, recover }: DesignSync,
  signal?: AbortSignal,
): Promise<{ retried: number; fixed: number }> {
  const cards = await getCards().catch(() => []);
  const failed = cards.filter(({ dnaSyncFailure }) => dnaSyncFailure);
  let fixed = 0;
  for (const card of failed) {
    const { id, previewUrl, dnaSyncClientSlug, previewClientSlug, dnaSyncTitle, title, previewVersion } =
      card;
    if (!previewUrl || signal?.aborted) continue;
    try {
      const { pushed, repoPath } = await recover({
        cardId: id,
        clientSlug: dnaSyncClientSlug || previewClientSlug || "",
        title: dnaSyncTitle || title,
        version: previewVersion ?? null,
        previewUrl,
        outputSlug: card.dnaOutputSlug,
      });
      if (!pushed || signal?.aborted) continue;
      await updateCard(id, { dnaRepoPath: repoPath, dnaSyncFailure: null });
      fixed += 1;
    } catch {
      // The next pass tries this one again.
    }
  }
  return { retried: failed.length, fixed };
}
