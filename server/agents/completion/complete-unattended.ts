import { appendCardNote } from "../../../common/card-note.js";
import { outcomeText } from "../../../common/completion/outcome.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { AgentsContext } from "../context.js";
import { approveCard } from "./approve-card.js";

/** Completes a card that does so by itself. Nobody reads the answer, so what there is to say stands in its notes. */
export async function completeUnattended(ctx: AgentsContext, slug: string, cardId: string): Promise<void> {
  try {
    const outcome = outcomeText(await approveCard(ctx, slug, cardId));
    if (outcome) await noteOnCard(ctx, slug, cardId, outcome.text);
  } catch (error) {
    // The page asks for a folder to be allowed.
    const isAsked = error instanceof FolderNotTrustedError;
    if (!isAsked) await noteOnCard(ctx, slug, cardId, `The card was not completed. ${errorMessage(error)}`);
    throw error;
  }
}

/** Never fails. The same is tried again after each turn of the agent, and said once. */
async function noteOnCard(ctx: AgentsContext, slug: string, cardId: string, text: string): Promise<void> {
  try {
    const board = await ctx.getBoardManager(slug);
    await board.changeNotes(cardId, (notes) =>
      notes.includes(text) ? notes : appendCardNote(notes, text, new Date(), "Plenara"),
    );
  } catch (error) {
    logFailure("approve", `${cardId} completed by itself, and its notes don't say: ${text}`, error);
  }
}
