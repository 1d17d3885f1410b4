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

/** Puts what a design card goes on from into its new worktree. The card can be worked on without. */
export async function bringDesign(ctx: AgentsContext, session: CardSession, worktree: string): Promise<void> {
  const { card } = session;
  const isInRepo = Boolean(card.dnaRepoPath || card.previewUrl);
  // A live site's pages come with the branch, where newer work may lie over them.
  const isBrought = isInRepo && (changesLiveSite(session) || (await bringSource(ctx, session, worktree)));
  if (isInRepo && !isBrought) {
    logWarning("session.start", `could not restore or recover DNA source for ${card.id}`);
  }
  const uploadId = cardExampleUploadId(card);
  if (uploadId) await bringExample(ctx, session, worktree, uploadId, isBrought);
}

/** From the shared repository, else from the published preview, which then goes into the repository as well. */
async function bringSource(ctx: AgentsContext, session: CardSession, worktree: string): Promise<boolean> {
  const { card, board } = session;
  const { dnaRepoPath, previewUrl, previewClientSlug: clientSlug, previewVersion, dnaOutputSlug } = card;
  if (dnaRepoPath && (await ctx.designs.restoreDesignFromRepo(worktree, dnaRepoPath, dnaOutputSlug)))
    return true;
  if (!previewUrl || !clientSlug) return false;
  const { pushed, repoPath } = await ctx.designs
    .recoverDesignFromPages({
      cardId: card.id,
      clientSlug,
      title: card.title,
      version: previewVersion ?? null,
      previewUrl,
      outputSlug: dnaOutputSlug,
    })
    .catch((error: unknown) => {
      if (error instanceof FolderNotTrustedError) return { pushed: false, repoPath: undefined };
      throw error;
    });
  if (!pushed || !repoPath) return false;
  await board.updateCard(card.id, { dnaRepoPath: repoPath, dnaSyncFailure: null });
  return ctx.designs.restoreDesignFromRepo(worktree, repoPath, dnaOutputSlug);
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
