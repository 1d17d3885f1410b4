import type { Card } from "../../../common/records/board.js";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { branchForWorktree } from "../../../common/worktree-label.js";
import { inBackground } from "../../lib/in-background.js";
import { errorMessage, log } from "../../lib/log.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import type { AgentsContext } from "../context.js";
import { type BranchCommit, branchCommits } from "../git/inspect-worktree.js";
import { autoAdvanceDependents } from "../session/auto-advance.js";
import { stopCardEmulator } from "../session/emulator.js";
import { projectCloud } from "../session/project-cloud.js";
import { reportColumnChange } from "../session/report-column-change.js";

export interface DoneCard {
  slug: string;
  project: Readonly<ProjectMeta> | null;
  board: ProjectBoard;
  cardId: string;
  /** The card before it reached Done, if it exists. */
  card: Readonly<Card> | null;
}

interface Completion {
  /** The commits that were merged. Null if they still have to be read. Undefined if nobody needs them. */
  commits: BranchCommit[] | undefined | null;
  /** Whether to update the card's Teamwork task. */
  tellsTeamwork: boolean;
}

/** Moves a completed card to Done, and does everything that follows from that. */
export async function reachDone(ctx: AgentsContext, done: DoneCard, completion: Completion): Promise<void> {
  const move = () => wholeBoard(done.board).moveCard(done.cardId, DONE_COLUMN);
  await move().catch((error: unknown) => {
    log(
      "approve",
      `moveCard to done failed for ${done.cardId}, retrying once: ${errorMessage(error)}`,
      "warn",
    );
    return move();
  });
  followDone(ctx, done, completion);
}

/** Does everything that follows when a card reaches Done, however it got there. Add new steps here. */
export function followDone(
  ctx: AgentsContext,
  done: DoneCard,
  { commits, tellsTeamwork }: Completion = { commits: null, tellsTeamwork: true },
): void {
  const { slug, board, cardId, card } = done;
  ctx.timeAutoLog.cardDone(slug, board, cardId);
  inBackground("board", `emulator of ${cardId}`, stopCardEmulator(cardId));
  inBackground("sow", `commit trace skipped for card ${cardId}`, traceCommits(ctx, done, commits));
  if (card && tellsTeamwork) {
    inBackground("teamwork-sync", `column of ${cardId}`, updateTeamworkTask(ctx, slug, board, card));
  }
  autoAdvanceDependents(ctx, slug, cardId);
}

/** Updates the card's Teamwork task. Reads the card again first, because it may have got that task in the meantime. */
async function updateTeamworkTask(
  ctx: AgentsContext,
  slug: string,
  board: ProjectBoard,
  card: Readonly<Card>,
): Promise<void> {
  const now = await board.getCard(card.id).catch(() => null);
  await reportColumnChange(ctx, slug, { ...(now ?? card), columnId: card.columnId }, DONE_COLUMN);
}

/** Adds the finished card's commits to the scope that was agreed with the client. */
async function traceCommits(
  ctx: AgentsContext,
  { slug, project, cardId, card }: DoneCard,
  mergedCommits: Completion["commits"],
): Promise<void> {
  const cloud = project && projectCloud(ctx, project);
  if (!cloud) return;
  const commits = mergedCommits === null ? await commitsOf(ctx, slug, project, card) : mergedCommits;
  if (commits) await ctx.scope.traceCommits({ slug, cardId, commits, ...cloud });
}

async function commitsOf(
  { getSessionManager }: AgentsContext,
  slug: string,
  { repoPath }: Readonly<ProjectMeta>,
  card: Readonly<Card> | null,
): Promise<BranchCommit[] | undefined> {
  // Skip a card that was in Done before, because its commits have already been added.
  if (!card || card.columnId === DONE_COLUMN || card.repos?.length) return;
  const workspace = (await (await getSessionManager(slug)).get(card.id))?.workspacePath;
  if (!workspace || workspace === repoPath) return;
  const branch = `refs/heads/${branchForWorktree(workspace)}`;
  return branchCommits(repoPath, card.baseRef || "HEAD", branch, { max: 50 });
}
