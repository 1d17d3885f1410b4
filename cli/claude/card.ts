import { ownerSubject } from "../../common/owner-subject.js";
import { isClosed } from "../../common/records/columns.js";
import type { ListedCard } from "../../server/api/board/card-view.js";
import { ClaudeCommandError } from "./command-error.js";

/** The user of this machine, as far as the services know them. */
export interface Caller {
  teamworkId: number | null;
  /** The name in the team cloud. Empty if it isn't known. */
  name: string;
  /** The account's id (`sub`) at the identity service. Null if it isn't known. */
  sub: string | null;
}

export interface Ownership {
  me: Caller;
  /** Whether colleagues see the project's cards too. */
  isShared: boolean;
  /** Whether the card was started on this machine. */
  hasSession(cardId: string): boolean;
}

/** Returns the caller's open card with this name. Null if there is none. Throws if there are several. */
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

/** Throws if the user wants other repositories than the card's. A card keeps the ones that it was started with. */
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
