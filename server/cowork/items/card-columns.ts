import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { isFresh } from "../../lib/fresh.js";
import { wait } from "../../lib/wait.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";

/** All requests within this time share one read of the board, including those of other windows. */
const SHARED_MS = 2_000;
/** How often to read a card that is in Done or in the trash, because cards rarely move from there. */
const ASK_AGAIN_MS = 60_000;
/**
 * How long to wait for a team cloud that doesn't respond. The page gets the states of all boards together, so the other
 * boards are waiting too.
 */
const PATIENCE_MS = 3_000;

interface Known {
  askedAtMs: number;
  column?: string;
}

/**
 * Finds the columns of a board's cards, for pages that ask often and for many cards. A team's board is in its cloud, so
 * this reads one list of all cards that aren't in Done or in the trash. It reads other cards one by one, and less
 * often. If a read fails, the last known column stays.
 */
export class CardColumns {
  private reading: { askedAtMs: number; isOver: Promise<void> } | undefined;
  private active: ReadonlyMap<string, string> = new Map();
  private readonly elsewhere = new Map<string, Known>();

  /** Returns the column of each card. Leaves out cards that could never be read. */
  async of(board: ProjectBoard, cardIds: readonly string[]): Promise<Map<string, string>> {
    await Promise.race([this.look(board, cardIds), wait(PATIENCE_MS, { unref: true })]);
    return new Map(
      cardIds.flatMap((id) => {
        const column = this.active.get(id) ?? this.elsewhere.get(id)?.column;
        return column === undefined ? [] : [[id, column]];
      }),
    );
  }

  private async look(board: ProjectBoard, cardIds: readonly string[]): Promise<void> {
    if (!this.reading || !isFresh(this.reading.askedAtMs, SHARED_MS)) {
      this.reading = { askedAtMs: Date.now(), isOver: this.readActive(board) };
    }
    await this.reading.isOver;
    const missing = cardIds.filter((id) => !this.active.has(id));
    await mapInParallel(missing, FILES_AT_ONCE, (id) => this.askFor(board, id));
  }

  private async readActive(board: ProjectBoard): Promise<void> {
    const query = { excludeColumns: [DONE_COLUMN, TRASH_COLUMN] };
    const cards = await board.getCards(undefined, query).catch(() => null);
    if (!cards) return;
    this.active = new Map(cards.map(({ id, columnId }) => [id, columnId]));
    // Forget what `askFor` has read about these cards, so that a card is read again at once if it leaves the list.
    for (const id of this.active.keys()) this.elsewhere.delete(id);
  }

  private async askFor(board: ProjectBoard, cardId: string): Promise<void> {
    const known = this.elsewhere.get(cardId);
    if (known && isFresh(known.askedAtMs, ASK_AGAIN_MS)) return;
    // Note the time before the response arrives, so that other windows don't ask for the same card as well.
    const asked: Known = { askedAtMs: Date.now(), column: known?.column };
    this.elsewhere.set(cardId, asked);
    const card = await board.getCard(cardId).catch(() => undefined);
    // Treat a permanently deleted card as trashed. Without a column, its item would appear to be running forever.
    if (card !== undefined) asked.column = card?.columnId ?? TRASH_COLUMN;
  }
}
