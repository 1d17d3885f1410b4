import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { SessionState } from "../../../common/records/session.js";
import { inBackground } from "../../lib/in-background.js";
import { errorMessage, log } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import { requireProject } from "../../store/projects/require-project.js";
import { GIT_CALLS_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { parentCardsOf, retargetDependents } from "../completion/retarget-cards.js";
import type { AgentsContext } from "../context.js";
import { withCardLock } from "../session/card-lock.js";
import { removeChipFiles } from "../session/remove-chip-files.js";
import { cleanupTaskWorktree } from "../worktrees/worktrees.js";
import { assertNobodyElsewhere, findOpenWork, findOwner } from "./card-hold.js";
import { assertNotFocusManaged } from "./focus-check.js";
import { type CardRef, endSession } from "./trash-card.js";

const OPEN_STATES: readonly SessionState[] = ["running", "review", "paused"];

interface Deletion {
  /** Whether the card is on another board now, so that nobody will continue its session here. */
  isMoved?: boolean;
}

/**
 * Deletes a card permanently. Throws if somebody works on it on another machine. Also throws if its session is open,
 * unless the card is in the trash. Skips both checks if the card was moved to another board.
 */
export async function deleteCard(
  ctx: AgentsContext,
  card: CardRef,
  { isMoved = false }: Deletion = {},
): Promise<void> {
  await assertNotFocusManaged(ctx, [card.cardId]);
  // Hold the card's lock. Otherwise a start or completion that is still running would continue with a deleted card.
  await withCardLock(card.cardId, () => deleteLockedCard(ctx, card, isMoved));
}

async function deleteLockedCard(
  ctx: AgentsContext,
  { slug, cardId }: CardRef,
  isMoved: boolean,
): Promise<void> {
  const board = wholeBoard(await ctx.getBoardManager(slug));
  const card = await board.getCard(cardId);
  if (card && !isMoved) await assertNobodyElsewhere(ctx, slug, card);
  // Nobody will continue the session of a trashed card, so it doesn't prevent the deletion.
  const isLeft = isMoved || card?.columnId === TRASH_COLUMN;
  const state = isLeft ? undefined : (await (await ctx.getSessionManager(slug)).get(cardId))?.state;
  if (state && OPEN_STATES.includes(state)) {
    throw new RpcError("CONFLICT", `This card's session is ${state}. Finish it before deleting the card.`);
  }
  await board.deleteCard(cardId);
  if (isLeft) await endSession(ctx, slug, cardId);
  if (card) inBackground("board", `the run's files of ${cardId} stay`, removeChipFiles(ctx, card));
}

/** The cards that emptying the trash would leave, and those whose work it would delete for good. */
export interface TrashWork {
  /** Cards that stay, because somebody works on them on another machine. */
  elsewhere: { title: string; owner: string }[];
  /** Cards whose work exists nowhere else. `landed` lists cards in Done whose work was merged into the same branch. */
  unmerged: { title: string; branch: string; landed: string[] }[];
}

/** Finds out what the user has to know before emptying the trash. */
export async function findTrashWork(ctx: AgentsContext, { slug }: { slug: string }): Promise<TrashWork> {
  const work: TrashWork = { elsewhere: [], unmerged: [] };
  const board = await ctx.getBoardManager(slug);
  const [cards, done] = await Promise.all([board.getCards(TRASH_COLUMN), board.getCards(DONE_COLUMN)]);
  await mapInParallel(cards, GIT_CALLS_AT_ONCE, async (card) => {
    const { id, title } = card;
    const owner = await findOwner(ctx, slug, card);
    if (owner) return void work.elsewhere.push({ title: title || id, owner });
    const branch = await findOpenWork(ctx, slug, card);
    const merged = findCardsMergedInto(id, done).map((one) => one.title || one.id);
    if (branch) work.unmerged.push({ title: title || id, branch, landed: merged });
  });
  return work;
}

/**
 * The cards in Done that were based on a card's branch, directly or through each other. Their work was merged into it.
 */
function findCardsMergedInto(cardId: string, done: readonly Readonly<Card>[]): Readonly<Card>[] {
  const ids = new Set([cardId]);
  // The loop also visits the ids that are added on the way.
  for (const id of ids) {
    for (const one of done) if (parentCardsOf(one).includes(id)) ids.add(one.id);
  }
  return done.filter(({ id }) => ids.has(id));
}

/**
 * Deletes the trashed cards with everything that they have on this machine. Keeps and returns those that somebody works
 * on elsewhere.
 */
export async function emptyTrash(
  ctx: AgentsContext,
  { slug }: { slug: string },
): Promise<Pick<TrashWork, "elsewhere">> {
  // Do this first. If the project's file can't be read, we don't know the repository, and the worktrees would stay.
  const { repoPath } = await requireProject(ctx, slug);
  const board = wholeBoard(await ctx.getBoardManager(slug));
  await retargetOpenCards(board);
  const failures: unknown[] = [];
  const elsewhere: TrashWork["elsewhere"] = [];
  await mapInParallel(await board.getCards(TRASH_COLUMN), GIT_CALLS_AT_ONCE, (card) =>
    withCardLock(card.id, async () => {
      const owner = await findOwner(ctx, slug, card);
      if (owner) elsewhere.push({ title: card.title || card.id, owner });
      else await deleteTrashed(ctx, board, card.id, repoPath);
    }).catch((error: unknown) => failures.push(error)),
  );
  if (failures.length > 0) throw failures[0];
  return { elsewhere };
}

/**
 * Gives open cards another base if theirs is the branch of a trashed card. Without that branch, they could neither
 * start nor be merged into the right base.
 */
async function retargetOpenCards(board: BoardStore): Promise<void> {
  const open = await board.getCards(undefined, { excludeColumns: [DONE_COLUMN] });
  // Go through the cards one after another, because a trashed card may itself be based on another trashed card.
  for (const id of new Set(open.flatMap(parentCardsOf))) {
    const card = await board.getCard(id);
    if (card?.columnId === TRASH_COLUMN) await retargetDependents({ board }, card);
  }
}

/**
 * Deletes a trashed card with its session and its work. Checks the column again, because another window may have taken
 * the card out of the trash since it was read.
 */
async function deleteTrashed(
  ctx: AgentsContext,
  board: BoardStore,
  cardId: string,
  repo: string,
): Promise<void> {
  if ((await board.getCard(cardId))?.columnId !== TRASH_COLUMN) return;
  // Do this first, so that nobody can take the card out of the trash while its work is being deleted.
  await board.deleteCard(cardId);
  if (!repo) return;
  try {
    await endSession(ctx, board.slug, cardId);
    await cleanupTaskWorktree(repo, cardId);
  } catch (error) {
    log("emptyTrash", `cleanup failed for ${cardId}: ${errorMessage(error)}`, "error");
  }
}
