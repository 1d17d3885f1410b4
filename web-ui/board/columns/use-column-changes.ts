import { rpc, server } from "../../kit/rpc.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { useBoard } from "../board-context.js";

/** Failures show nothing: the next poll shows the board as it is. */
export function useColumnChanges(columnId: string) {
  const { slug } = useBoard();
  const cache = rpc.useUtils();
  const refresh = () => void cache.board.getColumns.invalidate({ slug });
  const ignore = () => {};
  return {
    rename: (newTitle: string) =>
      void server.board.renameColumn.mutate({ slug, columnId, newTitle }).then(refresh, ignore),
    remove: () =>
      void server.board.removeColumn.mutate({ slug, columnId }).then(() => {
        refresh();
        // Its cards lie in the trash now.
        void refreshCards();
      }, ignore),
  };
}
