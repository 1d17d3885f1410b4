import { useEffect } from "react";
import { byItself, server } from "../kit/rpc.js";
import { type CoworkItem, refreshCowork } from "../shell/cowork/cowork-items.js";

/** Marks a result as seen once it is on the screen. */
export function useSeen(item: Pick<CoworkItem, "id" | "isUnseen"> | undefined): void {
  const id = item?.isUnseen ? item.id : null;
  useEffect(() => {
    if (!id) return;
    // If this fails, the result stays unseen.
    void server.coworker.seeItem.mutate({ id }, byItself).then(refreshCowork, () => undefined);
  }, [id]);
}
