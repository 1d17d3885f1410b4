import type { WorkColumn } from "../../server/agents/cards/move-with-session.js";
import type { HookedBoard } from "../../server/agents/session/hook-events.js";
import type { WatchedBoard } from "./open-board.js";

/** The board of a hook's project, which most events never need: it is opened on first use. */
export class HookBoard implements HookedBoard {
  private opened: Promise<WatchedBoard> | null = null;

  /** A finished turn may tell other services, with the tokens that hold today. */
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

  /** Resolves when what follows a card's move is done: the end of this process would cut it off. */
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
