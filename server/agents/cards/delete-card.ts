import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { SessionState } from "../../../common/records/session.js";
import { inBackground } from "../../lib/in-background.js";
import { errorMessage, log } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import { GIT_CALLS_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import type { AgentsContext } from "../context.js";
import { cleanupTaskWorktree } from "../git/worktrees.js";
import { withCard } from "../session/card-queue.js";
import { slugOf } from "../session/card-session.js";
import { removeChipFiles } from "../session/remove-chip-files.js";
import { assertNotFocusManaged } from "./focus-check.js";
import { type CardPlace, endSession, forgetActiveCards } from "./trash-card.js";

const OPEN_STATES: readonly SessionState[] = ["running", "review", "paused"];

/** The state of a session that somebody may want to go on with. */
export async function openSessionState(
  ctx: Pick<AgentsContext, "getSessionManager">,
  slug: string,
  cardId: string,
): Promise<SessionState | null> {
  const state = (await (await ctx.getSessionManager(slug)).get(cardId))?.state;
  return state && OPEN_STATES.includes(state) ? state : null;
}

/** Removes a card for good, unless its session is open. */
export async function deleteCard(ctx: AgentsContext, card: CardPlace): Promise<void> {
  await assertNotFocusManaged(ctx, [card.cardId]);
  // A start or completion under way would go on with a card that is gone.
  await withCard(card.cardId, () => deleteInTurn(ctx, card));
}

async function deleteInTurn(ctx: AgentsContext, { slug: key, cardId }: CardPlace): Promise<void> {
  const slug = await slugOf(ctx, key);
  const board = wholeBoard(await ctx.getBoardManager(slug));
  const card = await board.getCard(cardId);
  // Nobody goes on with a session in the trash.
  const isTrashed = card?.columnId === TRASH_COLUMN;
  const state = isTrashed ? null : await openSessionState(ctx, slug, cardId);
  if (state) {
    throw new RpcError("CONFLICT", `This card's session is ${state}. Finish it before deleting the card.`);
  }
  await board.deleteCard(cardId);
  if (isTrashed) await endSession(ctx, slug, cardId);
  await forgetActiveCards(ctx, slug);
  if (card) inBackground("board", `the run's files of ${cardId} stay`, removeChipFiles(ctx, card));
}

/** Deletes the trashed cards with all that they had on this machine. */
export async function emptyTrash(ctx: AgentsContext, { slug }: { slug: string }): Promise<void> {
  const board = wholeBoard(await ctx.getBoardManager(slug));
  const repo = await repoOf(ctx, slug);
  const failures: unknown[] = [];
  await mapSideBySide(await board.getCards(TRASH_COLUMN), GIT_CALLS_AT_ONCE, ({ id }) =>
    withCard(id, () => deleteTrashed(ctx, board, id, repo)).catch((error: unknown) => failures.push(error)),
  );
  if (failures.length > 0) throw failures[0];
}

async function repoOf({ registry }: AgentsContext, slug: string): Promise<string | undefined> {
  try {
    return (await registry.get(slug))?.repoPath;
  } catch (error) {
    log("emptyTrash", `pre-purge cleanup failed: ${errorMessage(error)}`, "error");
  }
}

/** Another window may have taken the card out since the trash was read. */
async function deleteTrashed(
  ctx: AgentsContext,
  board: BoardStore,
  cardId: string,
  repo: string | undefined,
): Promise<void> {
  if ((await board.getCard(cardId))?.columnId !== TRASH_COLUMN) return;
  // First, so that nobody can take out a card whose work is being cleared away.
  await board.deleteCard(cardId);
  if (!repo) return;
  try {
    await endSession(ctx, board.slug, cardId);
    await cleanupTaskWorktree(repo, cardId);
  } catch (error) {
    log("emptyTrash", `cleanup failed for ${cardId}: ${errorMessage(error)}`, "error");
  }
}
