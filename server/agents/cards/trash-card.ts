import type { ProjectSlug } from "../../../common/records/project.js";
import { inBackground } from "../../lib/in-background.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import { logHistory } from "../../store/projects/task-history.js";
import { sweepBrowsersSoon } from "../agent/sweep-browsers.js";
import { removeTaskMcpConfig } from "../agent/task-mcp-config.js";
import type { AgentsContext } from "../context.js";
import { withCardLock } from "../session/card-lock.js";
import { stopCardEmulator } from "../session/emulator.js";
import { endAgent } from "../session/end-agent.js";
import { pauseAgent } from "../session/pause-session.js";
import { assertNotFocusManaged } from "./focus-check.js";

export interface CardRef {
  slug: ProjectSlug;
  cardId: string;
}

/** Moves a card to the trash and ends its agent. Keeps its session, because the card may be taken out again. */
export async function trashCard(
  ctx: AgentsContext,
  { isFocus = false, ...card }: CardRef & { isFocus?: boolean },
): Promise<void> {
  if (!isFocus) await assertNotFocusManaged(ctx, [card.cardId]);
  // Hold the card's lock. Otherwise a start or completion that is still running would take the card out of the trash
  // again.
  await withCardLock(card.cardId, () => trashLockedCard(ctx, card));
}

async function trashLockedCard(ctx: AgentsContext, { slug, cardId }: CardRef): Promise<void> {
  const board = wholeBoard(await ctx.getBoardManager(slug));
  const card = await board.getCard(cardId);
  await pauseAgent(ctx, slug, cardId, () => board.trashCard(cardId));
  inBackground("board", `what waited for ${cardId}`, releaseSuccessor(board, cardId));
  if (card) {
    const event = { cardTitle: card.title, cardPrompt: card.prompt, action: "trashed" };
    const noted = logHistory(slug, { projectSlug: slug, ...event });
    inBackground("board", `${cardId} is missing in the project's history`, noted);
  }
  inBackground("board", `emulator of ${cardId}`, stopCardEmulator(cardId));
  // Delete this file, because it contains keys. Resuming the card writes it again.
  await removeTaskMcpConfig(cardId);
  sweepBrowsersSoon(ctx.terminalManager, cardId, "trash");
}

/**
 * If an issue was imported again, its new card waits for the old one. Nobody will finish the old card once it is in the
 * trash, so let the new one start.
 */
async function releaseSuccessor(board: ProjectBoard, cardId: string): Promise<void> {
  const waiting = (await board.getDependencies()).filter(({ from }) => from === cardId);
  for (const { to } of waiting) {
    const successor = await board.getCard(to);
    if (successor?.linkedTask?.supersedesCardId === cardId) await board.removeDependency(cardId, to);
  }
}

/** Ends a card's agent and deletes its session. */
export async function endSession(ctx: AgentsContext, slug: string, cardId: string): Promise<void> {
  await endAgent(ctx, slug, cardId);
  inBackground("board", `emulator of ${cardId}`, stopCardEmulator(cardId));
  await ctx.terminalManager.cleanBufferFromDisk(cardId);
  await removeTaskMcpConfig(cardId);
  await (await ctx.getSessionManager(slug)).remove(cardId);
}
