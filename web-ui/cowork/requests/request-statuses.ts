import { skipToken } from "@tanstack/react-query";
import { useMemo } from "react";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { COWORK_POLL_MS, type CoworkItem, useCoworkItems } from "../../shell/cowork/cowork-items.js";

/** Returns the status of each request to the developers, by card id. Without a team cloud there are none. */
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

/** Returns the status of one request. Asks for all requests together, so that it shares the response with the list. */
export function useRequestStatus(item: CoworkItem): string | undefined {
  const items = useCoworkItems().data;
  const statuses = useRequestStatuses(items?.includes(item) ? items : [item]);
  return statuses?.[linkedCard(item.links)?.cardId ?? ""];
}
