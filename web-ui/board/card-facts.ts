import { useMemo } from "react";
import { cardAssigneeName } from "../kit/cloud-member-rules.js";
import { useCloudMembersBySub } from "../kit/cloud-members.js";
import { type RpcOutputs, rpc } from "../kit/rpc.js";
import type { CardSession, FocusLink, Landed, ListedCard } from "../shell/cards/types.js";
import { useLanded } from "../shell/cards/use-landed.js";
import type { SessionMap } from "../shell/project-records.js";
import type { Owner, Scope, TicketNotice } from "./board-records.js";

const FOCUS_POLL_MS = 3000;
/**
 * The query options for badges from other services. These may not be connected, so a failed query isn't repeated at
 * once.
 */
const BADGES = { staleTime: 10_000, refetchInterval: 15_000, retry: false };
const MEMBERS_FRESH_MS = 60_000;
const ME_FRESH_MS = 300_000;

/** What is known about a card besides the card itself. Each part stays the same object until it changes. */
export interface CardFacts {
  session: CardSession | undefined;
  /** Whether a colleague has the card and no agent has worked on it here. There is nothing to merge then. */
  isElsewhere: boolean;
  landed: Landed | undefined;
  focus: FocusLink | undefined;
  notice: TicketNotice | undefined;
  scope: Scope | undefined;
  owner: Owner | undefined;
  /** Whether the user is the card's assignee in Teamwork, for whom the card's time is logged. */
  isPrimaryMe: boolean;
}

export type FactsOf = (card: ListedCard) => CardFacts;

/**
 * Returns a function that finds the facts about a card. Polls once for the whole board, because a board with hundreds
 * of cards would otherwise have thousands of timers.
 */
export function useCardFacts(
  slug: string,
  sessions: SessionMap | undefined,
  ownerOf: OwnerOf,
  isShared: boolean,
): FactsOf {
  const landed = useLanded();
  const focus = rpc.focus.list.useQuery(undefined, {
    refetchInterval: FOCUS_POLL_MS,
    select: focusLinks,
  }).data;
  const notices = rpc.marrowby.ticketSyncNotices.useQuery({ slug }, BADGES).data;
  const scopes = rpc.sow.boardScope.useQuery({ slug }, BADGES).data;
  const me = rpc.teamwork.getMe.useQuery(undefined, { staleTime: ME_FRESH_MS }).data;
  const myId = me ? String(me.id) : null;

  return useMemo<FactsOf>(
    () => (card) => {
      const session = sessions?.[card.id];
      const isPrimaryMe = myId !== null && String(card.primaryAssigneeUserId ?? "") === myId;
      return {
        session,
        isElsewhere: isShared && !!card.primaryAssigneeName && !isPrimaryMe && !session,
        landed: landed?.[card.id],
        focus: focus?.[card.id],
        notice: notices?.[card.id],
        scope: scopes?.[card.id],
        owner: ownerOf(card),
        isPrimaryMe,
      };
    },
    [sessions, isShared, landed, focus, notices, scopes, ownerOf, myId],
  );
}

function focusLinks(sessions: RpcOutputs["focus"]["list"]): Record<string, FocusLink> {
  return Object.fromEntries(
    sessions.flatMap(({ id, running, cardLink }) => (cardLink ? [[cardLink.cardId, { id, running }]] : [])),
  );
}

type OwnerOf = (card: ListedCard) => Owner | undefined;

/**
 * Returns a function that finds a card's owner. All cards of an owner get the same object, so that they don't render
 * again without a change.
 */
export function useOwners(): OwnerOf {
  const bySub = useCloudMembersBySub();
  const members = rpc.project.cloudMembers.useQuery(undefined, { staleTime: MEMBERS_FRESH_MS }).data;
  return useMemo(() => {
    const looks = new Map(members?.map((member) => [member.name.trim().toLowerCase(), member]));
    const owners = new Map<string, Owner>();
    return (card) => {
      const name = cardAssigneeName({ ...card, assignee: card.assignee?.trim() }, bySub);
      if (!name) return undefined;
      const { picture = null, color = null } = looks.get(name.trim().toLowerCase()) ?? {};
      const owner = owners.get(name) ?? { name, picture, color };
      owners.set(name, owner);
      return owner;
    };
  }, [bySub, members]);
}
