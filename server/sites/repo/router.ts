/*
 * Lets the app check, update and fill this machine's clone of the shared design repository through
 * remote procedures. Updating reports git failures as data, while backfilling throws when the
 * project is missing or publishing isn't allowed. The procedures of the site registry are merged
 * into the same router, so callers reach them under the same name.
 */
import { z } from "zod";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { bringPublishedDesign } from "../publish/bring-published.js";
import { registryProcedures } from "../registry/router.js";
import { backfillDnaDesigns } from "./backfill-designs.js";
import { withDesignRepo } from "./design-repo.js";
import { DnaGitError } from "./dna-git-error.js";
import { dnaGitStatus } from "./dna-git-status.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/** Clones the shared design repository, or updates this machine's clone. */
async function sync(): Promise<{ ok: true; repoDir: string } | { ok: false; code: string; message: string }> {
  try {
    return { ok: true, repoDir: await withDesignRepo(async ({ dir }) => dir) };
  } catch (error) {
    // Throw errors that the page handles itself, for example if the user has to allow the folder first.
    if (error instanceof RpcError) throw error;
    // Any error without a code of its own is reported as "git-failed", so the page gets an answer
    // that it can show instead of an exception.
    const code = error instanceof DnaGitError ? error.code : "git-failed";
    return { ok: false, code, message: errorMessage(error) || "Sync failed" };
  }
}

/** Adds what these cards have published to the shared repository, if it is missing there. */
async function backfill(ctx: AgentsContext, { cardIds }: { cardIds: string[] }) {
  const projects = await ctx.registry.listWithSlugs();
  const project = projects.find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
  if (!project) throw new RpcError("NOT_FOUND", `${DESIGN_DNA_PROJECT_NAME} project not found.`);
  const { slug } = project;
  const all = await (await ctx.getBoardManager(slug)).getCards();
  // Filtering the board's cards, not the requested ids, means that a card requested twice is
  // handled once. Ids without a card drop out here and are reported in `notFound`.
  const cards = all.filter(({ id }) => cardIds.includes(id));
  const { backfilled, results, notAllowed } = await backfillDnaDesigns(cards, (cardId) =>
    bringPublishedDesign(ctx, { slug, cardId }),
  );
  // This comes after the whole backfill, and the caller then gets only this error, without
  // `results` or `notFound`.
  if (notAllowed) throw notAllowed;
  const notFound = cardIds.filter((id) => !cards.some((card) => card.id === id));
  return { pushed: backfilled, committed: backfilled > 0, results, notFound };
}

/**
 * The registry's procedures are spread in last, so one named `status`, `sync` or `backfill` would
 * replace the one above it.
 */
export const dnaGitRouter = router({
  status: procedure.query(() => dnaGitStatus()),
  sync: procedure.mutation(() => sync()),
  backfill: procedure
    .input(z.object({ cardIds: z.array(z.string()).min(1) }))
    .mutation(({ ctx, input }) => backfill(ctx, input)),
  ...registryProcedures,
});
