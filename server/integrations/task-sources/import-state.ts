import { issueRepository } from "../../../common/issue-repository.js";
import type { Card, LinkedTask } from "../../../common/records/board.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import type { ListedTask } from "./list-issues.js";

/** A card that is linked to a task of another service. */
export interface LinkedCard {
  cardId: string;
  columnId: string;
  link: LinkedTask;
}

export type ImportState = "new" | "imported" | "updated";

/** Returns the linked cards by the number of their task, each list in the board's order. */
export function linkedCardsOf(
  cards: readonly Readonly<Card>[],
  provider: LinkedTask["provider"],
): Map<string, LinkedCard[]> {
  const found = new Map<string, LinkedCard[]>();
  for (const card of cards) {
    const { id, columnId } = card;
    const link = provider === "teamwork" ? teamworkLink(card) : card.linkedTask;
    if (!link?.id || link.provider !== provider) continue;
    const sameNumber = found.get(link.id) ?? [];
    sameNumber.push({ cardId: id, columnId, link });
    found.set(link.id, sameNumber);
  }
  return found;
}

/**
 * Returns a card's link to Teamwork. It doesn't matter whether the card was made from the task or the task for the
 * card.
 */
function teamworkLink(card: Readonly<Card>): LinkedTask | undefined {
  const { linkedTask, title } = card;
  if (linkedTask?.provider === "teamwork") return linkedTask;
  const id = teamworkTaskOf(card);
  return id ? { provider: "teamwork", id: String(id), url: "", title } : undefined;
}

/**
 * Returns whether a task is already on the board, and whether it has changed since. The same number in another
 * repository is another task.
 */
export function importState(
  task: Pick<ListedTask, "provider" | "id" | "url" | "updatedAt">,
  source: string,
  linked: ReadonlyMap<string, readonly LinkedCard[]>,
): { state: ImportState; card?: LinkedCard } {
  // After a repository was renamed, `source` and the task's address differ, and the card may have either name.
  const names = [source, issueRepository(task)].map((name) => name?.toLowerCase());
  const card = linked.get(task.id)?.findLast(({ link }) => {
    const repository = issueRepository(link);
    return repository === null || names.includes(repository.toLowerCase());
  });
  if (!card) return { state: "new" };
  // False if one of the times is missing or invalid.
  const isNewer = Date.parse(task.updatedAt ?? "") > Date.parse(card.link.sourceUpdatedAt ?? "");
  return { state: isNewer ? "updated" : "imported", card };
}
