import type { Card } from "../../../common/records/board.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { writeOwner } from "../cards/write-owner.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";
import { Refusal } from "./refusal.js";

type PrimaryOwner = Pick<Card, "primaryAssigneeUserId" | "primaryAssigneeName">;
type Person = { id: number; name: string };
type Context = Pick<AgentsContext, "teamwork" | "getCloudConfig">;

/** What the user of this machine may do with a card, depending on who is responsible for it. */
export type StampDecision =
  | { kind: "proceed" }
  | { kind: "autoStamp"; userId: number; name: string }
  | { kind: "mismatch"; existingName: string; existingUserId: number };

export function decidePrimaryStamp(card: PrimaryOwner, person: Person | null): StampDecision {
  const { primaryAssigneeUserId: owner, primaryAssigneeName: ownerName } = card;
  const isUnset = owner === undefined || owner === null;
  // If the card's owner has an id of another service, we can't compare it with people in Teamwork, so the user may
  // start the card.
  if (!person || (typeof owner === "string" && !/^\d+$/.test(owner))) return { kind: "proceed" };
  if (isUnset) return { kind: "autoStamp", userId: person.id, name: person.name || `User ${person.id}` };
  if (String(owner) === String(person.id)) return { kind: "proceed" };
  return { kind: "mismatch", existingName: ownerName || `User ${owner}`, existingUserId: Number(owner) };
}

/**
 * Writes the user of this machine on a card that names nobody. Otherwise colleagues would think that nobody is working
 * on it.
 */
export async function stampPrimary(ctx: Context, session: CardSession): Promise<void> {
  const assignment = await findAssignment(ctx, session, "starting");
  if (assignment) await assignment.write();
  else await writeOwner(ctx, session, { replaces: false });
}

/** How to assign a card to the user of this machine. */
export interface Assignment {
  /** The Teamwork id of the user of this machine. Only set if nobody was responsible before. */
  userId?: number;
  /**
   * Assigns the card to the user of this machine, unless it already is. `subject` is the user's id at sign-in, by which
   * colleagues' machines notice that this user's agent takes over the card.
   */
  write(subject?: string): Promise<void>;
}

/**
 * Returns how to assign the card to the user of this machine. Throws if it's assigned to somebody else in Teamwork.
 * Null if it's assigned to nobody and Teamwork can't assign it, for example because it isn't connected.
 */
export async function findAssignment(
  ctx: Context,
  { card, cardId, board, project }: CardSession,
  before: "starting" | "resuming",
): Promise<Assignment | null> {
  const isAssigned = (card.primaryAssigneeUserId ?? null) !== null;
  const standing = isAssigned
    ? {
        async write(primaryAssigneeSub?: string) {
          if (!primaryAssigneeSub || primaryAssigneeSub === card.primaryAssigneeSub) return;
          await board.updateCard(cardId, { primaryAssigneeSub });
        },
      }
    : null;
  if (!teamworkFlags(project).assignees) return standing;
  const decision = decidePrimaryStamp(card, await ctx.teamwork.me().catch(() => null));
  if (decision.kind === "proceed") return standing;
  if (decision.kind === "mismatch") {
    const { existingName, existingUserId } = decision;
    throw new Refusal(`Primary is ${existingName}. Take over before ${before}.`, {
      cause: { type: "PRIMARY_MISMATCH", existingName, existingUserId },
    });
  }
  const { userId: primaryAssigneeUserId, name: primaryAssigneeName } = decision;
  return {
    userId: primaryAssigneeUserId,
    // Replace the account id (`sub`), too, because the card may still have somebody else's.
    async write(primaryAssigneeSub) {
      await board.updateCard(cardId, { primaryAssigneeUserId, primaryAssigneeName, primaryAssigneeSub });
    },
  };
}

/** Checks whether the card is assigned to the user of this machine in Teamwork, where their name may be different. */
export async function isResponsible(
  { teamwork }: Pick<Context, "teamwork">,
  { primaryAssigneeUserId: assigned }: PrimaryOwner,
): Promise<boolean> {
  if ((assigned ?? null) === null) return false;
  const person = await teamwork.me().catch(() => null);
  return person !== null && String(person.id) === String(assigned);
}

/** Checks whether "Start all" may start a card for this person. It skips cards that are assigned to somebody else. */
export function isAssignedTo(card: PrimaryOwner, person: Person | null): boolean {
  const owner = Number.parseInt(String(card.primaryAssigneeUserId ?? ""), 10);
  return Number.isNaN(owner) || owner === person?.id;
}
