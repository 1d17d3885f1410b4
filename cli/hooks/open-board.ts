import { moveWithSession } from "../../server/agents/cards/move-with-session.js";
import type { HookedBoard } from "../../server/agents/session/hook-events.js";
import type { ProjectBoard } from "../../server/store/board/board-store.js";
import {
  mintedTokensReadFailure,
  mintedTokensReady,
  reloadMintedTokens,
} from "../../server/store/tokens/minted-tokens.js";
import { openContext } from "../open-context.js";
import { printError } from "../output.js";
import { startUp } from "../start-up.js";

/**
 * When to stop waiting, in milliseconds since this process started. The agent waits for its hook, which may take 5 s at
 * most in all.
 */
const END_BY_MS = 4_600;
const SHORTEST_FOLLOW_UP_MS = 1_000;
const LEFT_OVERS_MS = 100;

export interface WatchedBoard {
  board: ProjectBoard;
  moveCard: HookedBoard["moveCard"];
  idle(): Promise<void>;
}

/** Opens a project's board. When a card moves, its ticket and its logged time are updated. */
export async function openWatchedBoard(
  slug: string,
  { reloadTokens }: { reloadTokens: boolean },
): Promise<WatchedBoard> {
  await startUp("hooks ingest");
  // Read the stored tokens, because the one in the agent's environment is as old as the agent.
  if (reloadTokens && !mintedTokensReady()) {
    await reloadMintedTokens().catch((error) => printError(mintedTokensReadFailure(error)));
  }
  const { getBoardManager, ticketSync, timeAutoLog } = await openContext();
  const board = await getBoardManager(slug);
  return {
    board,
    moveCard: (cardId, columnId) => moveWithSession(board, cardId, columnId),
    async idle() {
      const limit = Math.max(SHORTEST_FOLLOW_UP_MS, END_BY_MS - performance.now());
      await Promise.allSettled([ticketSync.idle(limit), timeAutoLog.idle(limit)]);
      // End the process, because pending requests and locks would keep it alive, and the agent waiting.
      setTimeout(() => process.exit(), LEFT_OVERS_MS).unref();
    },
  };
}
