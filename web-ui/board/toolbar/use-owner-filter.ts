import { useCallback, useEffect, useMemo, useState } from "react";
import { rpc } from "../../kit/rpc.js";
import {
  isMeKnown,
  type Me,
  type OwnerCount,
  type OwnerFilter,
  ownerCounts,
  ownerFilterKey,
  ownerFilterOrEveryone,
  parseOwnerFilter,
  unassignedCount,
} from "../../shell/card-owner.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { readStored, writeStored } from "../../shell/stored.js";
import { useMe } from "../../shell/use-me.js";
import type { Owner } from "../board-records.js";

const FRESH_MS = 60_000;
const NO_CARDS: readonly ListedCard[] = [];

interface FilteredBoard {
  /** The project's id. */
  project: string;
  cards: readonly ListedCard[] | undefined;
  /** Whether all cards have been read. Only then does a person without cards here really have none. */
  isComplete: boolean;
  ownerOf: (card: ListedCard) => Owner | undefined;
}

export interface BoardOwners {
  /** The filter that the user has selected. */
  filter: OwnerFilter;
  /** The filter that applies. This is "everyone" instead of "mine" if we don't know who the user is. */
  effective: OwnerFilter;
  choose: (filter: OwnerFilter) => void;
  me: Me;
  /** The owners of cards on this board, each with the number of their cards. */
  counts: readonly OwnerCount[];
  unassigned: number;
  nameOf: (card: ListedCard) => string | null;
}

export function useOwnerFilter(board: FilteredBoard): BoardOwners {
  const { project, cards = NO_CARDS, isComplete, ownerOf } = board;
  const nameOf = useCallback((card: ListedCard) => ownerOf(card)?.name ?? null, [ownerOf]);
  const key = `voxbury:boardOwnerFilter:${project}`;
  const [stored, setStored] = useState(() => readStored(key));
  const filter = useMemo(() => parseOwnerFilter(stored), [stored]);
  const choose = (next: OwnerFilter) => {
    writeStored(key, ownerFilterKey(next));
    setStored(ownerFilterKey(next));
  };
  const counts = useMemo(() => ownerCounts(cards, nameOf), [cards, nameOf]);
  const unassigned = useMemo(() => unassignedCount(cards), [cards]);

  const membersKnown = rpc.project.cloudMembers.useQuery(undefined, { staleTime: FRESH_MS }).isSuccess;
  const isGone = isComplete && membersKnown && ownerFilterOrEveryone(filter, counts) !== filter;
  useEffect(() => {
    if (!isGone) return;
    writeStored(key, "everyone");
    setStored("everyone");
  }, [isGone, key]);

  const { me, isLoading } = useMe();
  const isNobodys = filter.kind === "mine" && !isLoading && !isMeKnown(me);
  const effective = useMemo<OwnerFilter>(
    () => (isNobodys ? { kind: "everyone" } : filter),
    [isNobodys, filter],
  );
  return { filter, effective, choose, me, counts, unassigned, nameOf };
}
