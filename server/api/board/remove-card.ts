import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { SessionState } from "../../../common/records/session.js";
import { sweepBrowsersSoon } from "../../agents/agent/sweep-browsers.js";
import { removeTaskMcpConfig } from "../../agents/agent/task-mcp-config.js";
import { cleanupTaskWorktree } from "../../agents/git/worktrees.js";
import { withCard } from "../../agents/session/card-queue.js";
import { slugOf } from "../../agents/session/card-session.js";
import { stopCardEmulator } from "../../agents/session/emulator.js";
import { removeChipFiles } from "../../agents/session/remove-chip-files.js";
import { errorMessage, log } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { invalidateActiveSessionCards } from "../../store/board/active-session-cards.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { logHistory } from "../../store/projects/task-history.js";
import { GIT_CALLS_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import type { ServerContext } from "../context.js";
import { inBackground, OK } from "./background.js";
import type { CardPlace } from "./cards.js";
import { assertNotFocusManaged } from "./focus-check.js";

const OPEN_STATES: readonly SessionState[] = ["running", "review", "paused"];

/** The state of a session that somebody may want to go on with. */
export async function openSessionState(
  ctx: ServerContext,
  slug: string,
  cardId: string,
): Promise<SessionState | null> {
  const state = (await (await ctx.getSessionManager(slug)).get(cardId))?.state;
  return state && OPEN_STATES.includes(state) ? state : null;
}

export async function deleteCard(ctx: ServerContext, card: CardPlace) {
  await assertNotFocusManaged(ctx, [card.cardId]);
  // A start or completion under way would go on with a card that is gone.
  return withCard(card.cardId, () => deleteInTurn(ctx, card));
}

async function deleteInTurn(ctx: ServerContext, { slug, cardId }: CardPlace) {
  const state = await openSessionState(ctx, slug, cardId);
  if (state) {
    throw new RpcError("CONFLICT", `This card's session is ${state}. Finish it before deleting the card.`);
  }
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  await board.deleteCard(cardId);
  await updateActiveSessions(ctx, slug);
  if (card) inBackground("board", `the run's files of ${cardId} stay`, removeChipFiles(ctx, card));
  return OK;
}

export async function trashCard(ctx: ServerContext, card: CardPlace) {
  await assertNotFocusManaged(ctx, [card.cardId]);
  // A start or completion under way would take the card out of the trash again.
  return withCard(card.cardId, () => trashInTurn(ctx, card));
}

async function trashInTurn(ctx: ServerContext, { slug: key, cardId }: CardPlace) {
  const slug = await slugOf(ctx, key);
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  await board.trashCard(cardId);
  if (card) {
    const event = { cardTitle: card.title, cardPrompt: card.prompt, action: "trashed" };
    const noted = logHistory(slug, { projectSlug: slug, ...event });
    inBackground("board", `${cardId} is missing in the project's history`, noted);
  }
  await endSession(ctx, slug, cardId);
  await updateActiveSessions(ctx, slug);
  sweepBrowsersSoon(ctx.terminalManager, cardId, "trash");
  return OK;
}

/** Cards that left a board also leave the list of active sessions, which remembers a board's cards for a while. */
export async function updateActiveSessions(
  { registry }: Pick<ServerContext, "registry">,
  slug: string,
): Promise<void> {
  invalidateActiveSessionCards((await registry.get(slug))?.id ?? slug);
}

/** Ends a card's agent and forgets its session. */
async function endSession(ctx: ServerContext, slug: string, cardId: string): Promise<void> {
  await ctx.terminalManager.killSession(cardId);
  inBackground("board", `emulator of ${cardId}`, stopCardEmulator(cardId));
  await ctx.terminalManager.cleanBufferFromDisk(cardId);
  await removeTaskMcpConfig(cardId);
  await (await ctx.getSessionManager(slug)).remove(cardId);
}

/** Deletes the trashed cards with all that they had on this machine. */
export async function emptyTrash(ctx: ServerContext, { slug }: { slug: string }) {
  const board = await ctx.getBoardManager(slug);
  const repo = await repoOf(ctx, slug);
  const failures: unknown[] = [];
  await mapSideBySide(await board.getCards(TRASH_COLUMN), GIT_CALLS_AT_ONCE, ({ id }) =>
    withCard(id, () => deleteTrashed(ctx, board, id, repo)).catch((error: unknown) => failures.push(error)),
  );
  if (failures.length > 0) throw failures[0];
  return OK;
}

async function repoOf({ registry }: ServerContext, slug: string): Promise<string | undefined> {
  try {
    return (await registry.get(slug))?.repoPath;
  } catch (error) {
    log("emptyTrash", `pre-purge cleanup failed: ${errorMessage(error)}`, "error");
  }
}

/** Another window may have taken the card out since the trash was read. */
async function deleteTrashed(
  ctx: ServerContext,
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
