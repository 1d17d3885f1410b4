import { useEffect } from "react";
import { byItself, server } from "../kit/rpc.js";
import { type CoworkItem, refreshCowork } from "../shell/cowork/cowork-items.js";

/** A result waits for its user until it is on screen. */
export function useSeen(item: Pick<CoworkItem, "id" | "isUnseen"> | undefined): void {
  const id = item?.isUnseen ? item.id : null;
  useEffect(() => {
    if (!id) return;
    // It goes on waiting where this fails.
    void server.coworker.seeItem.mutate({ id }, byItself).then(refreshCowork, () => undefined);
  }, [id]);
}
