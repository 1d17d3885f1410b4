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
  /** The title and the column are taken from the board until the card itself is loaded. */
  title: string | undefined;
  columnId: string | undefined;
  session: RpcOutputs["session"]["list"][string] | undefined;
  project: RpcOutputs["project"]["get"] | undefined;
  /**
   * Whether the project has a folder on this computer. Without one, no agent can work on the card. True until the
   * project is loaded.
   */
  hasFolder: boolean;
  /** The Focus session that works on the card. While there is one, only that session may change the card. */
  focus: { running: boolean; name: string } | undefined;
  /** A problem with the card's ticket or with logging its time. */
  ticketNotice: string | undefined;
  isLive: boolean;
}

/** Returns everything that a card's screen needs to know. */
export function useOpenCard(slug: string, cardId: string): OpenCard {
  const edited = useCard(slug, cardId);
  const [listed] = useState(() => findListedCard(slug, cardId));
  // No polling here, because the page's frame already polls the sessions.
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
    // A Focus session shows its terminal in Focus, so this screen shows none.
    isLive: !focus && isLiveView(session, columnId),
  };
}
