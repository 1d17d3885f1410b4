import { z } from "zod";
import { clientSlugFromTitle } from "../../../common/designs/slugs.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { registryProcedures } from "../registry/router.js";
import { type DesignBatch, pushDesignBatch } from "./backfill-designs.js";
import { withDesignRepo } from "./design-repo.js";
import { DnaGitError } from "./dna-git-error.js";
import { dnaGitStatus } from "./dna-git-status.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/** Clones the shared design repository, or brings this machine's copy up to date. */
async function sync(): Promise<{ ok: true; repoDir: string } | { ok: false; code: string; message: string }> {
  try {
    return { ok: true, repoDir: await withDesignRepo(async ({ dir }) => dir) };
  } catch (error) {
    // Among them refusals of folder trust, which the page answers with a question.
    if (error instanceof RpcError) throw error;
    const code = error instanceof DnaGitError ? error.code : "git-failed";
    return { ok: false, code, message: errorMessage(error) || "Sync failed" };
  }
}

/** Copies the designs of these cards into the shared repository, in one commit. */
async function backfill(
  ctx: AgentsContext,
  { cardIds }: { cardIds: string[] },
): Promise<DesignBatch & { notFound: string[] }> {
  const projects = await ctx.registry.listWithSlugs();
  const project = projects.find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
  if (!project) throw new RpcError("NOT_FOUND", `${DESIGN_DNA_PROJECT_NAME} project not found.`);
  const cards = new Map(
    (await (await ctx.getBoardManager(project.slug)).getCards()).map((card) => [card.id, card]),
  );
  const inputs = cardIds.flatMap((id) => {
    const card = cards.get(id);
    if (!card) return [];
    return {
      cardId: id,
      clientSlug: card.previewClientSlug || clientSlugFromTitle(card.title),
      title: card.previewTitle || card.title,
      version: card.previewVersion ?? null,
      url: card.previewUrl ?? null,
      outputDir: null,
      outputSlug: card.dnaOutputSlug ?? null,
    };
  });
  return { ...(await pushDesignBatch(inputs)), notFound: cardIds.filter((id) => !cards.has(id)) };
}

export const dnaGitRouter = router({
  status: procedure.query(() => dnaGitStatus()),
  sync: procedure.mutation(() => sync()),
  backfill: procedure
    .input(z.object({ cardIds: z.array(z.string()).min(1) }))
    .mutation(({ ctx, input }) => backfill(ctx, input)),
  ...registryProcedures,
});
