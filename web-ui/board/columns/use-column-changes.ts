/*
 * Renames and removes one column of the current board on the server, then marks the cached column
 * list as outdated so that the board reads it again. A failed call ends in a toast here, so
 * callers need no error handling of their own.
 */
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { useBoard } from "../board-context.js";

export function useColumnChanges(columnId: string) {
  const { slug } = useBoard();
  const cache = rpc.useUtils();
  const refresh = () => void cache.board.getColumns.invalidate({ slug });
  return {
    // Resolves to false after a failure, so the caller can tell whether the new title was
    // accepted.
    async rename(newTitle: string): Promise<boolean> {
      try {
        await server.board.renameColumn.mutate({ slug, columnId, newTitle });
        refresh();
        return true;
      } catch (error) {
        showToast(errorSentence(error, "The column could not be renamed."), "error");
        return false;
      }
    },
    remove: () =>
      void server.board.removeColumn
        .mutate({ slug, columnId }, longCall)
        .catch((error: unknown) =>
          showToast(errorSentence(error, "The column could not be deleted."), "error"),
        )
        .finally(() => {
          // Runs after a failed call too, since the catch above has already handled the error.
          refresh();
          // Read the cards again, because some or all of the column's cards are now in the trash.
          void refreshCards();
        }),
  };
}
