import { KeyedQueue } from "../../lib/keyed-queue.js";
import type { ProjectBoard } from "../../store/board/board-store.js";

const TITLE = "Client Feedback";
const ID = "client-feedback";

/** Two cards at one moment would make a column each. */
const boards = new KeyedQueue();

/** The column for what clients ask for. */
export function ensureFeedbackColumn(board: ProjectBoard): Promise<string> {
  return boards.run(board.slug, async () => {
    const columns = await board.getColumns();
    const known = columns.find(({ id, title }) => title === TITLE || id === ID);
    return (known ?? (await board.addColumn(TITLE, columns.length))).id;
  });
}
