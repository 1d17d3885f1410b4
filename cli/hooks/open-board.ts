import type { BoardStore } from "../../server/store/board/board-store.js";
import {
  mintedTokensReadFailure,
  mintedTokensReady,
  reloadMintedTokens,
} from "../../server/store/tokens/minted-tokens.js";
import { openContext } from "../open-context.js";
import { printError } from "../output.js";
import { startUp } from "../start-up.js";

export interface WatchedBoard {
  board: BoardStore;
  idle(): Promise<void>;
}

/** A project's board, whose moves the ticket and the time of a card follow. */
export async function openWatchedBoard(
  slug: string,
  { reloadTokens }: { reloadTokens: boolean },
): Promise<WatchedBoard> {
  await startUp("hooks ingest");
  // The token in the agent's environment is as old as the agent.
  if (reloadTokens && !mintedTokensReady()) {
    await reloadMintedTokens().catch((error) => printError(mintedTokensReadFailure(error)));
  }
  const { getBoardManager, ticketSync, timeAutoLog } = await openContext();
  return {
    board: await getBoardManager(slug),
    async idle() {
      await Promise.allSettled([ticketSync.idle(), timeAutoLog.idle()]);
    },
  };
}
