import { appendCardNote } from "../../../common/card-note.js";
import { cardExampleUploadId } from "../../../common/design-link.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";

/** Checks whether a card's branch starts from a client's live website. */
export function changesLiveSite({ card, project }: Pick<CardSession, "card" | "project">): boolean {
  return Boolean(card.siteId) && project.repoPath === getDesignDnaRepoDir();
}

/** Checks whether a card's branch must start from something that was published. */
export function continuesFromPages({ card, project }: Pick<CardSession, "card" | "project">): boolean {
  return Boolean(card.siteId || card.dnaRepoPath) && project.repoPath === getDesignDnaRepoDir();
}

/**
 * Copies the pages that a design card continues from into its new worktree, and the example that the design should
 * follow. Prefers the pages of the card's branch, updated with newer published changes, to those of the shared
 * repository. Only logs a warning if there are none, because the card can be worked on without them.
 */
export async function bringDesign(ctx: AgentsContext, session: CardSession, worktree: string): Promise<void> {
  const { card, project } = session;
  const isInRepo = Boolean(card.dnaRepoPath || card.previewUrl);
  const checkout = { repo: project.repoPath, worktree };
  const isBrought =
    isInRepo &&
    ((await ctx.designs.refreshPages(checkout, card, ctx.getCloudConfig())) ||
      (await bringSource(ctx, session, worktree)));
  if (isInRepo && !isBrought) {
    logWarning("session.start", `could not restore or recover DNA source for ${card.id}`);
  }
  const uploadId = cardExampleUploadId(card);
  if (uploadId) await bringExample(ctx, session, worktree, uploadId, isBrought);
}

/**
 * Copies the pages from the shared repository. If they aren't there, uses the published preview, and adds that to the
 * repository, too. False if there is neither.
 */
async function bringSource(ctx: AgentsContext, session: CardSession, worktree: string): Promise<boolean> {
  const { slug, card } = session;
  const { dnaRepoPath, previewUrl, dnaOutputSlug } = card;
  const restore = (repoPath: string) => ctx.designs.restoreDesignFromRepo(worktree, repoPath, dnaOutputSlug);
  if (dnaRepoPath && (await restore(dnaRepoPath))) return true;
  if (!previewUrl) return false;
  const repoPath = await ctx.designs
    .bringPublishedDesign(ctx, { slug, cardId: card.id })
    .catch((error: unknown) => {
      if (error instanceof FolderNotTrustedError) return null;
      throw error;
    });
  return repoPath !== null && restore(repoPath);
}

async function bringExample(
  ctx: AgentsContext,
  { card, board }: CardSession,
  worktree: string,
  uploadId: string,
  isBrought: boolean,
): Promise<void> {
  try {
    const upload = await ctx.designs.resolveStoredUpload(uploadId);
    // The example is only on the computer where the design was started. A colleague who continues the design doesn't
    // need it, because the pages already follow it.
    if (!upload && isBrought) return;
    const placed = upload
      ? await ctx.designs.placeDesignExample(worktree, upload.path)
      : { ok: false as const, reason: "the uploaded file is missing" };
    if (placed.ok) return;
    logWarning("session.start", `could not place DNA example for ${card.id}: ${placed.reason}`);
    const note = `The design example ${upload?.name ?? uploadId} was not used: ${placed.reason}.`;
    const now = new Date();
    await board.changeNotes(card.id, (notes) => appendCardNote(notes, note, now));
  } catch (error) {
    logWarning("session.start", `DNA example placement failed for ${card.id}: ${errorMessage(error)}`);
  }
}
