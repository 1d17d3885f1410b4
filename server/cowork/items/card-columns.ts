import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { isFresh } from "../../lib/fresh.js";
import { wait } from "../../lib/wait.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";

/** All that a page asks for in one poll, and what other windows ask meanwhile, is one reading. */
const SHARED_MS = 2_000;
/** What is done or gone mostly stays so. */
const ASK_AGAIN_MS = 60_000;
/** A silent team cloud must not hold up the states of other boards. */
const PATIENCE_MS = 3_000;

interface Known {
  askedAtMs: number;
  column?: string;
}

/**
 * Where the cards of one board stand, for polls that ask for many. A team's board lies in its cloud: it is read as one
 * list, without the columns that only grow, and a card that is not in it is asked for by itself now and then. What can't
 * be read stays as it last was.
 */
export class CardColumns {
  private reading: { askedAtMs: number; isOver: Promise<void> } | undefined;
  private active: ReadonlyMap<string, string> = new Map();
  private readonly elsewhere = new Map<string, Known>();

  /** Without those that were never read. */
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
    await mapSideBySide(missing, FILES_AT_ONCE, (id) => this.askFor(board, id));
  }

  private async readActive(board: ProjectBoard): Promise<void> {
    const query = { excludeColumns: [DONE_COLUMN, TRASH_COLUMN] };
    const cards = await board.getCards(undefined, query).catch(() => null);
    if (!cards) return;
    this.active = new Map(cards.map(({ id, columnId }) => [id, columnId]));
    // One that leaves the list again is asked for at once.
    for (const id of this.active.keys()) this.elsewhere.delete(id);
  }

  private async askFor(board: ProjectBoard, cardId: string): Promise<void> {
    const known = this.elsewhere.get(cardId);
    if (known && isFresh(known.askedAtMs, ASK_AGAIN_MS)) return;
    // Noted before the answer, since other windows ask for the same cards.
    const asked: Known = { askedAtMs: Date.now(), column: known?.column };
    this.elsewhere.set(cardId, asked);
    const card = await board.getCard(cardId).catch(() => undefined);
    // One that was deleted for good lies nowhere. Without a column its item would be at work for ever.
    if (card !== undefined) asked.column = card?.columnId ?? TRASH_COLUMN;
  }
}
