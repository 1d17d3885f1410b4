import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN, DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { branchForWorktree } from "../../../common/worktree-label.js";
import { branchWithOpenWork } from "../../agents/completion/open-work.js";
import { assertDesignCardClosable } from "../../agents/designs/design-gate.js";
import { branchCommits } from "../../agents/git/inspect-worktree.js";
import { autoAdvanceDependents } from "../../agents/session/auto-advance.js";
import { withCard } from "../../agents/session/card-queue.js";
import { slugOf } from "../../agents/session/card-session.js";
import { stopCardEmulator } from "../../agents/session/emulator.js";
import { reportColumnChange } from "../../agents/session/move-card.js";
import { projectCloud } from "../../agents/session/project-cloud.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { invalidateActiveSessionCards } from "../../store/board/active-session-cards.js";
import type { BoardStore } from "../../store/board/board-store.js";
import type { ServerContext } from "../context.js";
import { inBackground, OK } from "./background.js";
import { assertNotFocusManaged } from "./focus-check.js";

interface Move {
  slug: string;
  cardId: string;
  toColumnId: string;
}

export interface MoveAnswer {
  ok: true;
  /** The card is done without being completed: on this branch is work that its base lacks. */
  unmergedBranch?: string;
}

export async function moveCard(ctx: ServerContext, move: Move): Promise<MoveAnswer> {
  await assertNotFocusManaged(ctx, [move.cardId]);
  const card = await changeColumn(ctx, move);
  if (!card || card.columnId === DONE_COLUMN || move.toColumnId !== DONE_COLUMN) return OK;
  const unmergedBranch = await unmergedBranchOf(ctx, move.slug, card).catch((error: unknown) => {
    // The card is where it was wanted.
    logFailure("board", `could not look for work of ${card.id} that was not merged`, error);
    return null;
  });
  return { ...OK, ...(unmergedBranch && { unmergedBranch }) };
}

async function unmergedBranchOf(
  ctx: ServerContext,
  key: string,
  card: Readonly<Card>,
): Promise<string | null> {
  const slug = await slugOf(ctx, key);
  const project = await ctx.registry.get(slug);
  if (!project) return null;
  const session = await (await ctx.getSessionManager(slug)).get(card.id);
  return branchWithOpenWork(project, card, session?.workspacePath);
}

/**
 * Moves a card and does what follows from its new column. Gives the card as it was; one that is not there is moved
 * nowhere.
 */
export async function changeColumn(
  ctx: ServerContext,
  { slug: key, cardId, toColumnId }: Move,
): Promise<Readonly<Card> | null> {
  const slug = await slugOf(ctx, key);
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(cardId);
  if (card && toColumnId === DONE_COLUMN) await assertDesignCardClosable(ctx, slug, cardId);
  if (toColumnId === BACKLOG_COLUMN) await pauseSession(ctx, slug, cardId).catch(() => undefined);

  // The trash also notes since when the card lies there: without that, upkeep clears its session away at once.
  if (card && toColumnId === TRASH_COLUMN) await board.trashCard(cardId);
  else if (card?.columnId === TRASH_COLUMN) await takeOutOfTrash(board, cardId, toColumnId);
  else await board.moveCard(cardId, toColumnId);
  const project = await ctx.registry.get(slug);
  invalidateActiveSessionCards(project?.id ?? slug);

  if (toColumnId === DONE_COLUMN) {
    inBackground("board", `emulator of ${cardId}`, stopCardEmulator(cardId));
    void autoAdvanceDependents(ctx, slug, cardId);
    const isNewlyDone = card && card.columnId !== DONE_COLUMN;
    if (project && isNewlyDone) {
      const skipped = `commit trace skipped for card ${cardId}`;
      inBackground("sow", skipped, traceCommits(ctx, slug, project, card));
    }
  }
  if (card)
    inBackground("teamwork-sync", `column of ${cardId}`, reportColumnChange(ctx, slug, card, toColumnId));
  return card;
}

/** In the card's turn, since the trash may be emptied at this moment: that deletes the card first, or leaves it. */
function takeOutOfTrash(board: BoardStore, cardId: string, columnId: string): Promise<void> {
  return withCard(cardId, async () => {
    if (!(await board.getCard(cardId))) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
    await board.moveCard(cardId, columnId);
  });
}

async function pauseSession(ctx: ServerContext, slug: string, cardId: string): Promise<void> {
  const sessions = await ctx.getSessionManager(slug);
  const record = await sessions.get(cardId);
  if (record && record.state !== "paused") await sessions.setState(cardId, "paused");
}

/** Tells what was agreed with the client which commits the finished card brought. */
async function traceCommits(
  ctx: ServerContext,
  slug: string,
  project: ProjectMeta,
  card: Readonly<Card>,
): Promise<void> {
  const cloud = projectCloud(ctx, project);
  if (!cloud || card.repos?.length) return;
  const workspace = (await (await ctx.getSessionManager(slug)).get(card.id))?.workspacePath;
  if (!workspace || workspace === project.repoPath) return;
  const branch = `refs/heads/${branchForWorktree(workspace)}`;
  const commits = await branchCommits(project.repoPath, card.baseRef || "HEAD", branch, { max: 50 });
  await ctx.scope.traceCommits({ slug, cardId: card.id, commits, ...cloud });
}
