/*
 * Answers requests about published designs: changes to the showcase, copies for the shared
 * repository and the number of a client's next design. Adding, rebuilding and removing showcase
 * entries share one wrapper, which checks the feature and the configuration before it runs the
 * change. Hiding a client and storing aliases call the showcase directly, so their failures reach
 * the caller as rejections. Copying finds its project by name and hands over the cards that have a
 * preview address.
 */
import { isClientSlug } from "../../../common/designs/slugs.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { bringPublishedDesign } from "../../sites/publish/bring-published.js";
import { nextKnownVersion } from "../../sites/publish/take-version.js";
import { backfillDnaDesigns } from "../../sites/repo/backfill-designs.js";
import {
  addShowcaseAliases,
  addToShowcase,
  rebuildShowcase,
  removeFromShowcase,
  type ShowcaseEntry,
  setShowcaseClientHidden,
} from "../../sites/showcase/showcase.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import type { ServerContext } from "../context.js";
import { OK } from "./ok.js";

/** Failures of the showcase are returned, not thrown, because the design itself stays published. */
export interface ShowcaseFailure {
  error: string;
}

export function addShowcaseEntry(ctx: ServerContext, entry: ShowcaseEntry) {
  return onShowcase(ctx, "Add failed", () => addToShowcase(ctx, entry));
}

export function regenerateShowcase(ctx: ServerContext): Promise<{ url: string } | ShowcaseFailure> {
  return onShowcase(ctx, "Showcase regenerate failed", async () => ({
    url: (await rebuildShowcase(ctx)).url,
  }));
}

export function removeShowcaseEntries(ctx: ServerContext, { urls }: { urls: string[] }) {
  return onShowcase(ctx, "Remove failed", () => removeFromShowcase(ctx, urls));
}

/**
 * Runs a change and returns its failure as a value. The feature check stands outside the `try`, so
 * an organization without the feature gets a rejection, not a `ShowcaseFailure`.
 */
async function onShowcase<T>(
  { config }: ServerContext,
  failure: string,
  change: () => Promise<T>,
): Promise<T | ShowcaseFailure> {
  requireOrgFeature("designPublishing");
  if (!config.showcase?.enabled) return { error: "Showcase is not enabled" };
  try {
    return await change();
  } catch (error) {
    // The fixed text is used only if the error yields an empty message.
    return { error: errorMessage(error) || failure };
  }
}

/** Hides a client in the showcase, or shows it again. */
export async function setClientHidden({ key, hidden }: { key: string; hidden: boolean }): Promise<typeof OK> {
  await setShowcaseClientHidden(key, hidden);
  return OK;
}

/** Stores which names in the showcase mean the same client. */
export async function updateClientAliases({
  aliases,
  began,
}: {
  aliases: Record<string, string>;
  began?: Record<string, string> | undefined;
}): Promise<typeof OK> {
  await addShowcaseAliases(aliases, began);
  return OK;
}

/** Copies published designs into the shared repository if it doesn't have them. */
export async function resyncDnaRepo(ctx: ServerContext) {
  const projects = await ctx.registry.listWithSlugs();
  // The project is recognized by its exact display name, so renaming it makes this call fail with
  // NOT_FOUND.
  const project = projects.find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
  if (!project) throw new RpcError("NOT_FOUND", `${DESIGN_DNA_PROJECT_NAME} project not found.`);
  const board = await ctx.getBoardManager(project.slug);
  const published = (await board.getCards()).filter(({ previewUrl }) => previewUrl);
  // The callback lets the backfill fetch a design by card id alone, because the project's slug is
  // already bound here.
  const { notAllowed, ...result } = await backfillDnaDesigns(published, (cardId) =>
    bringPublishedDesign(ctx, { slug: project.slug, cardId }),
  );
  // Thrown only once the backfill has returned. The caller then gets this error in place of the
  // counts, even if some designs were copied.
  if (notAllowed) throw notAllowed;
  return result;
}

/**
 * Text that isn't a client slug gets version 1 without a lookup, as "Not a slug" does.
 */
export async function versionOfNextDesign(ctx: ServerContext, { clientSlug }: { clientSlug: string }) {
  return { version: isClientSlug(clientSlug) ? await nextKnownVersion(ctx, clientSlug) : 1 };
}
