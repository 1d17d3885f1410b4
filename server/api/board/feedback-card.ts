/*
 * Moves a feedback card to the "Resolved" column, then tells the two other places that know of the
 * feedback. The move must succeed first; its failure ends the call. Recording the feedback with
 * its design and closing the review's threads are caught separately, so that neither stops the
 * other. Their failures are logged, except for an untrusted folder, which is thrown at the end.
 * Both steps find their targets through what the card itself carries, its design link and its
 * notes.
 */
import { cardDesignLink, notesData } from "../../../common/design-link.js";
import { clientSlugFromTitle, designRepoSlug } from "../../../common/designs/slugs.js";
import type { Card } from "../../../common/records/board.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { slugOf } from "../../agents/session/card-session.js";
import { logFailure } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { recordDesignRevision } from "../../sites/repo/record-revision.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { cloudRequest, requireCloudConnection } from "../../store/cloud/cloud-api.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { ServerContext } from "../context.js";
import type { CardPlace } from "./cards.js";

/** Closes a client's feedback: on the board, with the design that it is about, and in the client's review. */
export async function resolveFeedbackCard(
  ctx: ServerContext,
  { slug: key, cardId }: CardPlace,
): Promise<{ columnId: string }> {
  const slug = await slugOf(ctx, key);
  const board = await ctx.getBoardManager(slug);
  const columnId = await resolvedColumn(board);
  await board.moveCard(cardId, columnId);

  // If the card isn't found after the move, both later steps are skipped and the column is still
  // returned.
  const card = await board.getCard(cardId);
  let notAllowed: FolderNotTrustedError | undefined;
  if (card) {
    const project = await ctx.registry.get(slug);
    // In other projects nothing is recorded, but the threads are still resolved.
    if (project?.name === DESIGN_DNA_PROJECT_NAME) {
      await recordRevision(board, card).catch((error: unknown) => {
        // Kept for later, because throwing here would leave the threads open.
        if (error instanceof FolderNotTrustedError) notAllowed = error;
        else logFailure("dna-git", "mutation record failed", error);
      });
    }
    await resolveThreads(ctx, card).catch((error: unknown) => {
      logFailure("review", "thread resolve on card-resolve failed", error);
    });
  }
  // The user is asked once everything else is done; resolving the card again then records the feedback.
  if (notAllowed) throw notAllowed;
  return { columnId };
}

/**
 * Compares titles without regard to case, so a column named "RESOLVED" is used again. A new one is
 * added only if none matches.
 */
async function resolvedColumn(board: BoardStore): Promise<string> {
  const columns = await board.getColumns();
  const resolved = columns.find(({ title }) => title.toLowerCase() === "resolved");
  return (resolved ?? (await board.addColumn("Resolved", columns.length))).id;
}

/**
 * Does nothing if the design isn't on the feedback's own board, since only that board is searched.
 */
async function recordRevision(board: BoardStore, feedback: Readonly<Card>): Promise<void> {
  const link = cardDesignLink(feedback);
  // A request about a live site has no design behind it.
  if (!link || link.designCardId.startsWith("site:")) return;
  const design = await board.getCard(link.designCardId);
  if (!design) return;
  const { feedbackId } = notesData(feedback.notes);
  const designTitle = design.previewTitle || design.title;
  // Empty values fall back, too. A feedback id from the notes counts only if it is a nonempty
  // string, otherwise the card's id stands in. With version 0 in the link and `previewVersion` 3,
  // the result is 3; with neither, null.
  await recordDesignRevision({
    clientSlug: design.previewClientSlug || clientSlugFromTitle(design.title),
    designSlug: designRepoSlug(design.title, design.id),
    feedbackId: typeof feedbackId === "string" && feedbackId ? feedbackId : feedback.id,
    feedbackBody: feedback.prompt ?? "",
    designTitle,
    version: link.version || (design.previewVersion ?? null),
  });
}

async function resolveThreads(ctx: ServerContext, { notes }: Readonly<Card>): Promise<void> {
  const threads = reviewThreadsOf(notes);
  // Returns before a connection is required, so a card without threads causes no failure where
  // there is none.
  if (threads.length === 0) return;
  const connection = requireCloudConnection(ctx);
  // One request at a time. The first failure ends the loop, and the threads after it aren't tried.
  for (const id of threads) {
    await cloudRequest(connection, `/api/review-comments/${addressPart(id)}`, "PATCH", {
      status: "resolved",
    });
  }
}

/** The threads of a client's review that a card was made from. */
function reviewThreadsOf(notes: string | undefined): string[] {
  // The notes hold a list or a single thread. A list wins even if it is empty.
  const { reviewThreads, reviewThread } = notesData(notes);
  const threads: unknown[] = Array.isArray(reviewThreads) ? reviewThreads : [reviewThread];
  // `Object` turns null and undefined into an empty object, so reading `threadId` can't throw on
  // them. Without any thread, `[undefined]` becomes `[{}]`, then `[undefined]` again, and the
  // filter leaves an empty list.
  return threads.map((thread) => Object(thread).threadId).filter((id) => typeof id === "string" && id !== "");
}
