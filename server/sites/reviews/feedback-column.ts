import { KeyedQueue } from "../../lib/keyed-queue.js";
import type { ProjectBoard } from "../../store/board/board-store.js";

const TITLE = "Client Feedback";
const ID = "client-feedback";

/** Requests for the same board wait for each other, otherwise two cards at the same time would each create a column. */
const boards = new KeyedQueue();

/** Returns the column for clients' requests. Creates it if it is missing. */
export function ensureFeedbackColumn(board: ProjectBoard): Promise<string> {
  return boards.run(board.slug, async () => {
    const columns = await board.getColumns();
    const known = columns.find(({ id, title }) => title === TITLE || id === ID);
    return (known ?? (await board.addColumn(TITLE, columns.length))).id;
  });
}
