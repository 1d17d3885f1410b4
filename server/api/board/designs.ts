import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { RpcError } from "../../lib/rpc-error.js";
import { backfillDnaDesigns } from "../../sites/repo/repo-designs.js";
import { nextClientVersion, requireDesignPublishing } from "../../sites/showcase/showcase.js";
import { requireProjectWithSlug } from "../../store/projects/require-project.js";
import type { ServerContext } from "../context.js";
import type { OK } from "./background.js";
import type { CardPlace } from "./cards.js";

/** A published preview, and what became of the places that should know of it. */
export interface PublishedPreview {
  url: string;
  version: number;
  publishedAt: string;
  /** The folder that was published, how it was chosen, and what else could have been it. */
  sourceDir: string;
  workspaceRoot: string;
  sourceStrategy: string;
  sourceCandidates: string[];
  showcaseUrl?: string;
  showcaseError?: string;
  showcaseHint?: string;
  showcaseDisabled?: string;
  syncEnabled: boolean;
  remoteFetchAttempted: boolean;
  remoteFetchSucceeded: boolean;
  remoteEntries: number;
  /** Set when the design did not reach the shared repository. */
  dnaSyncAlert?: { code: string; title: string; detail: string; hint: string } | null;
}

/** The showcase's own failures are part of the answer: what was published stays so. */
export interface ShowcaseFailure {
  error: string;
}

export async function publishPreview(
  ctx: ServerContext,
  { slug: key, cardId }: CardPlace,
): Promise<PublishedPreview> {
  const { slug } = await requireProjectWithSlug(ctx, key);
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  return requireDesignPublishing();
}

export async function addShowcaseEntry(): Promise<
  { url: string; added: string; slug: string; version: number } | ShowcaseFailure
> {
  return requireDesignPublishing();
}

export async function regenerateShowcase(): Promise<{ url: string } | ShowcaseFailure> {
  return requireDesignPublishing();
}

export async function removeShowcaseEntries(): Promise<{ url: string; removed: number } | ShowcaseFailure> {
  return requireDesignPublishing();
}

/** Hides a client in the showcase, or shows it again. */
export async function setClientHidden(): Promise<typeof OK> {
  return requireDesignPublishing();
}

/** Lets several names stand for one client. */
export async function updateClientAliases(): Promise<typeof OK> {
  return requireDesignPublishing();
}

/** Brings published designs that the shared repository lacks into it, and notes on their cards where they are. */
export async function resyncDnaRepo(ctx: ServerContext) {
  const projects = await ctx.registry.listWithSlugs();
  const project = projects.find(({ name }) => name === DESIGN_DNA_PROJECT_NAME);
  if (!project) throw new RpcError("NOT_FOUND", `${DESIGN_DNA_PROJECT_NAME} project not found.`);
  const board = await ctx.getBoardManager(project.slug);
  const published = (await board.getCards()).filter(({ previewUrl }) => previewUrl);
  const { notAllowed, ...result } = await backfillDnaDesigns(published);
  for (const { cardId, copied, repoPath } of result.results) {
    if (copied && repoPath) await board.updateCard(cardId, { dnaRepoPath: repoPath, dnaSyncFailure: null });
  }
  if (notAllowed) throw notAllowed;
  return result;
}

export async function versionOfNextDesign({ clientSlug }: { clientSlug: string }) {
  const isClient = /^[a-z0-9-]+$/.test(clientSlug);
  return { version: isClient ? await nextClientVersion(clientSlug) : 1 };
}
