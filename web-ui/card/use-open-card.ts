import { useState } from "react";
import type { RpcOutputs } from "../kit/rpc.js";
import { rpc } from "../kit/rpc.js";
import { findListedCard } from "../shell/cards/card-lists.js";
import { isLiveView } from "./live-view-rule.js";
import { type EditedCard, useCard } from "./use-card.js";

const NOTICES = { refetchInterval: 15_000, staleTime: 10_000, retry: false };

export interface OpenCard extends EditedCard {
  slug: string;
  cardId: string;
  /** Known from the board before the card itself is read. */
  title: string | undefined;
  columnId: string | undefined;
  session: RpcOutputs["session"]["list"][string] | undefined;
  project: RpcOutputs["project"]["get"] | undefined;
  /** Without one, no agent can work here. */
  hasFolder: boolean;
  /** The Focus session that works on the card, and alone may change it. */
  focus: { running: boolean; name: string } | undefined;
  /** What the ticket service said of the card. */
  ticketNotice: string | undefined;
  isLive: boolean;
}

/** Everything that the screen of a card goes by. */
export function useOpenCard(slug: string, cardId: string): OpenCard {
  const edited = useCard(slug, cardId);
  const [listed] = useState(() => findListedCard(slug, cardId));
  // The frame polls them.
  const session = rpc.session.list.useQuery({ slug }, { select: (all) => all[cardId] ?? null }).data;
  const project = rpc.project.get.useQuery({ slug }).data;
  const focus = rpc.focus.list.useQuery(undefined, {
    select: (sessions) => sessions.find(({ cardLink }) => cardLink?.cardId === cardId),
  }).data;
  const notices = rpc.marrowby.ticketSyncNotices.useQuery({ slug }, NOTICES).data;

  const { title, columnId } = edited.card ?? listed ?? {};
  return {
    ...edited,
    slug,
    cardId,
    title,
    columnId,
    session: session ?? undefined,
    project,
    hasFolder: project?.repoPath !== "",
    focus,
    ticketNotice: notices?.[cardId]?.message,
    // A session in Focus works in a terminal of its own.
    isLive: !focus && isLiveView(session, columnId),
  };
}
