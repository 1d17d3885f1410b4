import type { Card } from "../../../common/records/board.js";
import { isInProgress } from "../../../common/records/columns.js";
import type { CardOwner } from "../../../common/records/session.js";
import { logFailure } from "../../lib/log.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "../session/card-session.js";
import type { Assignment } from "../session/primary-stamp.js";
import { isSameOwner, ownerOf, takenOverBy } from "./card-owner.js";
import { moveWithSession } from "./move-with-session.js";
import { type LateName, nameHere, writeLater, writeName, writeOwner } from "./write-owner.js";

/** A card on which this machine is starting an agent. */
export interface Taking {
  /**
   * The names of this machine's user that the card may have from now on. May be empty if the board isn't shared,
   * because nobody else reads the names there.
   */
  names: readonly CardOwner[];
  /** Who else has taken the card, as far as the given version of the card shows. Null if nobody has. */
  takenBy(card: Readonly<Card>): CardOwner | null;
  /** Restores the card if its agent doesn't start after all. Keeps what others have changed in the meantime. */
  giveBack(): Promise<void>;
}

/**
 * Names this machine's user on a card. That name is the only record of whose work a shared card is. Also moves the card
 * to In Progress if its agent has something to do. Call this before creating the worktree, because that takes a while,
 * and a colleague could start the card in the meantime.
 */
export async function takeCard(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  session: CardSession,
  { assignment, hasWork }: { assignment: Assignment | null; hasWork: boolean },
): Promise<Taking> {
  const { board, card } = session;
  const { id, columnId } = card;
  const earlier = ownerOf(card);
  let isGivenBack = false;
  let lateWriting: Promise<unknown> = Promise.resolve();
  const whileTaken = (write: () => Promise<unknown>) => {
    if (!isGivenBack) lateWriting = write();
    return lateWriting;
  };
  const names = assignment
    ? await assign(ctx, session, assignment, { whileTaken })
    : await writeOwner(ctx, session, { replaces: true, whileTaken });
  const takenBy = (now: Readonly<Card>) => {
    const { primaryAssigneeUserId: userId, primaryAssigneeName: name } = now;
    const isAssigned = assignment?.userId !== undefined && (userId ?? null) !== null;
    if (isAssigned && String(userId) !== String(assignment.userId)) return { name: name || `User ${userId}` };
    return takenOverBy(now, names);
  };
  // A card that was created in In Progress has no start time yet, so move it all the same.
  const moves = hasWork && !(isInProgress(columnId) && card.inProgressSince);
  const move = () => moveWithSession(board, id, "in-progress");
  const giveBack = async () => {
    isGivenBack = true;
    await lateWriting.catch(() => undefined);
    const now = await board.getCard(id);
    if (!now || takenBy(now) !== null) return;
    if (moves && isInProgress(now.columnId)) await wholeBoard(board).moveCard(id, columnId);
    const owner = ownerOf(now);
    if (!owner || !names.some((name) => isSameOwner(name, owner))) return;
    if (!assignment) {
      if (!(earlier && isSameOwner(earlier, owner))) await writeName(board, id, earlier);
    } else if (owner.sub !== earlier?.sub) {
      // Keep the name, because that person is still responsible in Teamwork.
      await board.updateCard(id, { primaryAssigneeSub: earlier?.sub });
    }
  };
  const taking: Taking = {
    names,
    takenBy,
    giveBack: () => giveBack().catch((error) => logFailure("board", `${id} was not given back`, error)),
  };
  try {
    if (moves) await move().catch(move);
  } catch (error) {
    await taking.giveBack();
    throw error;
  }
  return taking;
}

/**
 * Writes an assignment from Teamwork on a card, and returns the names that the card may have from then on. If somebody
 * clears Teamwork's name, this user's own name replaces it.
 */
export async function assign(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  session: CardSession,
  assignment: Assignment,
  late: LateName = {},
): Promise<CardOwner[]> {
  const { project, board, card } = session;
  if (!project.cloudSynced) {
    await assignment.write();
    return [];
  }
  const { owner, isSure } = await nameHere(ctx, project);
  await assignment.write(owner.sub);
  const names = [owner];
  const cloud = isSure ? null : ctx.getCloudConfig();
  if (cloud) {
    const before = assignment.userId === undefined ? card.primaryAssigneeSub : undefined;
    writeLater(session, {
      ...late,
      cloud,
      names,
      isOurs: (now) => now.primaryAssigneeSub === before,
      write: async ({ sub }) => sub && board.updateCard(card.id, { primaryAssigneeSub: sub }),
    });
  }
  return names;
}
