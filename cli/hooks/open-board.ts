import { TicketStatusSync, withTicketSync } from "../../server/integrations/tickets/ticket-status-sync.js";
import { TimeAutoLog, withTimeAutoLog } from "../../server/integrations/time/time-auto-log.js";
import type { BoardStore } from "../../server/store/board/board-store.js";
import { mintedTokensReadFailure, reloadMintedTokens } from "../../server/store/tokens/minted-tokens.js";
import { openContext } from "../open-context.js";
import { printError } from "../output.js";
import { startUp } from "../start-up.js";

export interface WatchedBoard {
  board: BoardStore;
  idle(): Promise<void>;
}

/** A project's board, whose moves the ticket and the time of a card follow. */
export async function openWatchedBoard(slug: string): Promise<WatchedBoard> {
  await startUp("hooks ingest");
  // Where the agent's environment brings the token, nothing has been read yet, and it may be an old one.
  await reloadMintedTokens().catch((error) => printError(mintedTokensReadFailure(error)));
  const ticketSync = new TicketStatusSync();
  const timeAutoLog = new TimeAutoLog();
  const store = await (await openContext()).getBoardManager(slug);
  return {
    board: withTimeAutoLog(withTicketSync(store, slug, ticketSync), slug, timeAutoLog),
    async idle() {
      await Promise.allSettled([ticketSync.idle(), timeAutoLog.idle()]);
    },
  };
}
