import { skipToken } from "@tanstack/react-query";
import { useMemo } from "react";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { COWORK_POLL_MS, type CoworkItem, useCoworkItems } from "../../shell/cowork/cowork-items.js";

/** Where the team stands with what was asked of it, by card. Who has no team cloud sees nothing of this. */
export function useRequestStatuses(items: readonly CoworkItem[]) {
  const cardIds = useMemo(
    () => items.flatMap(({ type, links }) => (type === "dev" ? (linkedCard(links)?.cardId ?? []) : [])),
    [items],
  );
  return rpc.coworker.requestStatus.useQuery(cardIds.length > 0 ? { cardIds } : skipToken, {
    ...cloudRead,
    refetchInterval: COWORK_POLL_MS,
  }).data;
}

/** The same for one request. It is asked for with all others, so that it shares the answer of the list beside it. */
export function useRequestStatus(item: CoworkItem): string | undefined {
  const items = useCoworkItems().data;
  const statuses = useRequestStatuses(items?.includes(item) ? items : [item]);
  return statuses?.[linkedCard(item.links)?.cardId ?? ""];
}
