import { ownerSubject } from "../../../common/owner-subject.js";
import { BACKLOG_COLUMN, DONE_COLUMN, isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { Tone } from "../../kit/tone.js";
import { cardMatchesMe, type Me } from "../../shell/card-owner.js";

type LocalCard = RpcOutputs["project"]["globalInbox"][number];
type CloudCard = RpcOutputs["project"]["cloudGlobalInbox"]["cards"][number];
type CloudProject = RpcOutputs["project"]["cloudGlobalInbox"]["projects"][number];

/** A card of any project, on this machine or only in the team cloud. */
export interface InboxCard {
  projectSlug: string;
  projectName: string;
  cardId: string;
  cardTitle: string;
  cardPrompt: string;
  columnId: string;
  assignee: string | null;
  assigneeSub: string | null;
  primaryAssigneeUserId: string | number | null;
  updatedAt: string;
  sessionState: string | null;
  /** Whether the card's project is on this machine. */
  joinedByMe: boolean;
}

export interface InboxProject {
  slug: string;
  name: string;
  joinedByMe: boolean;
  cards: InboxCard[];
}

/**
 * Returns a key for a project. The slug isn't enough, because the team may have a project with the same slug as one
 * that exists only on this machine.
 */
export const projectKeyOf = ({ slug, joinedByMe }: Pick<InboxProject, "slug" | "joinedByMe">) =>
  joinedByMe ? slug : `${slug} in the team`;

export const keyOf = ({ projectSlug: slug, joinedByMe, cardId }: InboxCard) =>
  `${projectKeyOf({ slug, joinedByMe })}:${cardId}`;

/**
 * Merges the cards of this machine and of the team cloud. If both have a card, the version that was changed last
 * counts, with the agent's state from this machine. The card that was changed last comes first.
 */
export function mergeInbox(local: readonly LocalCard[], cloud: readonly CloudCard[]): InboxCard[] {
  const cards = new Map<string, InboxCard>();
  const add = (card: InboxCard) => {
    const own = cards.get(keyOf(card));
    if (own && own.updatedAt >= card.updatedAt) return;
    cards.set(keyOf(card), own ? { ...card, sessionState: own.sessionState } : card);
  };
  for (const card of local) add({ ...card, primaryAssigneeUserId: null, joinedByMe: true });
  for (const card of cloud) {
    const {
      id,
      title,
      prompt,
      primaryAssigneeName,
      primaryAssigneeSub: _subject,
      sessionState,
      ...rest
    } = card;
    add({
      ...rest,
      cardId: id,
      // The team cloud runs other software, so any field except the ids can be missing.
      projectName: rest.projectName || rest.projectSlug,
      cardTitle: title || id,
      cardPrompt: prompt || "",
      columnId: rest.columnId || "",
      updatedAt: rest.updatedAt || "",
      assignee: primaryAssigneeName ?? null,
      assigneeSub: ownerSubject(card),
      primaryAssigneeUserId: rest.primaryAssigneeUserId ?? null,
      sessionState: sessionState ?? null,
    });
  }
  return [...cards.values()].sort((a, b) =>
    a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0,
  );
}

export { columnTone as inboxColumnTone } from "../../shell/cards/column-tone.js";

export type InboxViewId = "all" | "mine" | "needs-pickup" | "in-flight" | "review";

interface InboxView {
  id: InboxViewId;
  label: string;
  title: string;
  tone: Tone;
  holds: (card: InboxCard, me: Me) => boolean;
}

export const inboxViews: readonly InboxView[] = [
  {
    id: "all",
    label: "All",
    title: "Everything across every project",
    tone: "neutral",
    holds: ({ columnId }) => columnId !== DONE_COLUMN,
  },
  {
    id: "mine",
    label: "Mine",
    title: "Cards assigned to you",
    tone: "neutral",
    holds: (card, me) =>
      card.columnId !== DONE_COLUMN && cardMatchesMe({ ...card, primaryAssigneeSub: card.assigneeSub }, me),
  },
  {
    id: "needs-pickup",
    label: "Needs Pickup",
    title: "Backlog cards waiting for a developer",
    tone: "warn",
    holds: ({ columnId }) => columnId === BACKLOG_COLUMN,
  },
  {
    id: "in-flight",
    label: "In Flight",
    title: "Sessions actively running",
    tone: "running",
    holds: ({ columnId, sessionState }) => isInProgress(columnId) || sessionState === "running",
  },
  {
    id: "review",
    label: "Review",
    title: "Done by Claude, waiting for human approval",
    tone: "review",
    holds: ({ columnId }) => columnId === REVIEW_COLUMN,
  },
];

export function cardsOfView(cards: readonly InboxCard[], viewId: InboxViewId, me: Me): InboxCard[] {
  const view = inboxViews.find(({ id }) => id === viewId);
  return cards.filter((card) => view?.holds(card, me));
}

export function searchInbox(cards: readonly InboxCard[], search: string): readonly InboxCard[] {
  const words = search.trim().toLowerCase();
  if (!words) return cards;
  return cards.filter(({ cardTitle, cardId, projectName, projectSlug, cardPrompt }) =>
    [cardTitle, cardId, projectName, projectSlug, cardPrompt].some((text) =>
      text.toLowerCase().includes(words),
    ),
  );
}

/**
 * Groups cards by project. Joined projects come first. The projects in `empty` are listed even if they have no card.
 */
export function groupInbox(cards: readonly InboxCard[], empty: readonly CloudProject[]): InboxProject[] {
  const projects = new Map<string, InboxProject>();
  for (const card of cards) {
    const { projectSlug: slug, projectName: name, joinedByMe } = card;
    const key = projectKeyOf({ slug, joinedByMe });
    const project = projects.get(key);
    if (project) project.cards.push(card);
    else projects.set(key, { slug, name, joinedByMe, cards: [card] });
  }
  for (const { slug, name, joinedByMe } of empty) {
    const key = projectKeyOf({ slug, joinedByMe });
    if (!projects.has(key)) projects.set(key, { slug, name: name || slug, joinedByMe, cards: [] });
  }
  return [...projects.values()].sort(
    (a, b) => Number(b.joinedByMe) - Number(a.joinedByMe) || a.name.localeCompare(b.name),
  );
}

export function inboxColumnLabel(columnId: string): string {
  if (isInProgress(columnId)) return "In Progress";
  const labels = new Map([
    [BACKLOG_COLUMN, "Backlog"],
    [REVIEW_COLUMN, "Review"],
    [DONE_COLUMN, "Done"],
  ]);
  return labels.get(columnId) ?? columnId;
}
