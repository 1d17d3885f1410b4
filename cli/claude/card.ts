import { ownerSubject } from "../../common/owner-subject.js";
import { isClosed } from "../../common/records/columns.js";
import type { ListedCard } from "../../server/api/board/card-view.js";
import { ClaudeCommandError } from "./command-error.js";

/** Who works at this machine, as far as the services know. */
export interface Caller {
  teamworkId: number | null;
  /** In the team cloud; empty when unknown. */
  name: string;
  /** The subject at the identity service. */
  sub: string | null;
}

export interface Ownership {
  me: Caller;
  /** Whether others see the project's cards too. */
  isShared: boolean;
  /** Whether the card was started on this machine. */
  hasSession(cardId: string): boolean;
}

/** The caller's open card of a name. Null when there is none; several are refused. */
export function findOpenCardByName(
  cards: readonly ListedCard[],
  name: string,
  ownership: Ownership,
): ListedCard | null {
  const found = cards.filter(
    (card) => card.title.trim() === name.trim() && !isClosed(card.columnId) && isOwnCard(card, ownership),
  );
  if (found.length > 1) {
    const list = found.map(({ id, columnId }) => `${id} (${columnId})`).join(", ");
    throw new ClaudeCommandError(
      `Several of your open cards are named "${name}": ${list}. Use a unique name.`,
    );
  }
  return found[0] ?? null;
}

export function isOwnCard(
  card: Pick<ListedCard, "id" | "primaryAssigneeSub" | "primaryAssigneeUserId" | "primaryAssigneeName">,
  { me, isShared, hasSession }: Ownership,
): boolean {
  if (!isShared || hasSession(card.id)) return true;
  const { primaryAssigneeUserId: userId, primaryAssigneeName = "" } = card;
  const sub = ownerSubject(card);
  if (me.sub && sub) return me.sub === sub;
  if (me.teamworkId !== null && userId !== undefined && String(userId) === String(me.teamworkId)) return true;
  const name = comparable(me.name);
  return name !== "" && comparable(primaryAssigneeName) === name;
}

const comparable = (name: string) => name.trim().toLowerCase();

/** A card keeps the repositories that it began with. */
export function assertSameRepos(
  { id, title, isolation, repos = [] }: Pick<ListedCard, "id" | "title" | "isolation" | "repos">,
  wanted: readonly string[] | undefined,
): void {
  if (isolation !== "worktree" || !wanted || isSameSet(repos, wanted)) return;
  throw new ClaudeCommandError(
    `Card ${id} "${title}" works in ${repos.join(", ")}. Change its repositories on the board, or use another name.`,
  );
}

function isSameSet(some: readonly string[], others: readonly string[]): boolean {
  const sorted = [...others].sort();
  return some.length === sorted.length && [...some].sort().every((name, index) => name === sorted[index]);
}
