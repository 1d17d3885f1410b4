import type { WorkColumn } from "../../server/agents/cards/move-with-session.js";
import type { HookedBoard } from "../../server/agents/session/hook-events.js";
import type { WatchedBoard } from "./open-board.js";

/** The board of a hook's project. It is opened on first use, because most events don't need it. */
export class HookBoard implements HookedBoard {
  private opened: Promise<WatchedBoard> | null = null;

  /**
   * Set `reloadTokens` at the end of a turn, because the board may then send something to other services, which needs
   * current tokens.
   */
  constructor(
    readonly slug: string,
    private readonly options: { reloadTokens: boolean },
  ) {}

  async getCard(cardId: string) {
    return (await this.open()).board.getCard(cardId);
  }

  async moveCard(cardId: string, columnId: WorkColumn) {
    await (await this.open()).moveCard(cardId, columnId);
  }

  /**
   * Resolves when the work that follows a card's move is done. Otherwise the end of this process would interrupt it.
   */
  async idle(): Promise<void> {
    await this.opened?.then((opened) => opened.idle()).catch(() => undefined);
  }

  private open(): Promise<WatchedBoard> {
    this.opened ??= import("./open-board.js").then(({ openWatchedBoard }) =>
      openWatchedBoard(this.slug, this.options),
    );
    return this.opened;
  }
}
