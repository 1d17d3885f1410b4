import { appendCardNote } from "../../../common/card-note.js";
import { cardExampleUploadId } from "../../../common/design-link.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";

/** Whether a card's branch begins with a client's live website. */
export function changesLiveSite({ card, project }: Pick<CardSession, "card" | "project">): boolean {
  return Boolean(card.siteId) && project.repoPath === getDesignDnaRepoDir();
}

/** Whether a card's branch has to begin with something that was published. */
export function goesOnFromPages({ card, project }: Pick<CardSession, "card" | "project">): boolean {
  return Boolean(card.siteId || card.dnaRepoPath) && project.repoPath === getDesignDnaRepoDir();
}

/**
 * Puts what a design card goes on from into its new worktree: the pages of its branch, with what was published since, else
 * those of the shared repository. The card can be worked on without.
 */
export async function bringDesign(ctx: AgentsContext, session: CardSession, worktree: string): Promise<void> {
  const { card, project } = session;
  const isInRepo = Boolean(card.dnaRepoPath || card.previewUrl);
  const place = { repo: project.repoPath, worktree };
  const isBrought =
    isInRepo &&
    ((await ctx.designs.refreshPages(place, card, ctx.getCloudConfig())) ||
      (await bringSource(ctx, session, worktree)));
  if (isInRepo && !isBrought) {
    logWarning("session.start", `could not restore or recover DNA source for ${card.id}`);
  }
  const uploadId = cardExampleUploadId(card);
  if (uploadId) await bringExample(ctx, session, worktree, uploadId, isBrought);
}

/** From the shared repository, else from the published preview, which then goes into the repository as well. */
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
    // It lies where the design was begun, and the design that a colleague goes on with has followed it already.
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
