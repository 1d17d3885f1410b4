import { join } from "node:path";
import { isTurnOpen } from "../../../common/open-turn.js";
import type { Card } from "../../../common/records/board.js";
import { isClosed } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { branchForWorktree } from "../../../common/worktree-label.js";
import { repoBranches, resolveRepoBaseRefs } from "../../agents/git/repo-branches.js";
import { repoShape } from "../../agents/git/repo-shape.js";
import {
  detectMergedUpstream,
  type LandedUpstream,
  landedFor,
  recordLanded,
} from "../../agents/merging/landed-upstream.js";
import { isCardLocked } from "../../agents/session/card-lock.js";
import { projectCloud } from "../../agents/session/project-cloud.js";
import { tracePullRequest } from "../../cloud/scope/card-scope.js";
import type { ProjectWithSlug } from "../../store/projects/project-registry.js";
import type { ProjectPass } from "./pass.js";

const NOT_LANDED: LandedUpstream = { landed: false };

/** For each card whose agent isn't working, records whether the card's work was merged without this program. */
export async function recordMergedWork({ ctx, project, signal }: ProjectPass): Promise<void> {
  const { slug, repoPath } = project;
  if (!repoPath) return;
  const sessions = await (await ctx.getSessionManager(slug)).list();
  const isAtWork = (session: Readonly<SessionRecord>) =>
    ctx.terminalManager.isAlive(session.taskId) && isTurnOpen(session);
  const started = Object.values(sessions).filter(
    ({ state, workspacePath }) => state !== "completed" && workspacePath && workspacePath !== repoPath,
  );
  // Forget earlier results for cards whose agent is at work, because its new work isn't in any pull request yet.
  for (const { taskId } of started.filter(isAtWork)) recordLanded(taskId, NOT_LANDED);
  const left = started.filter((session) => !isAtWork(session));
  if (left.length === 0) return;
  const board = await ctx.getBoardManager(slug);
  const detect = await mergeDetectorFor(project);
  for (const session of left) {
    const { taskId } = session;
    const card = await board.getCard(taskId);
    if (signal.aborted) return;
    if (!isOpen(card)) continue;
    const result = await detect(session, card);
    // Check again, because the card may have been completed in the meantime.
    if (signal.aborted || isCardLocked(taskId) || !isOpen(await board.getCard(taskId))) continue;
    const cloud = projectCloud(ctx, project);
    if (cloud && result.landed && result.via === "merge-request" && !isKnown(taskId, result.ref)) {
      void tracePullRequest({ slug, cardId: taskId, url: result.ref, ...cloud });
    }
    recordLanded(taskId, result);
  }
}

function isOpen(card: Readonly<Card> | null): card is Readonly<Card> {
  return card !== null && !isClosed(card.columnId);
}

function isKnown(taskId: string, ref: string): boolean {
  const known = landedFor(taskId);
  return known?.via === "merge-request" && known.ref === ref;
}

type MergeDetector = (session: Readonly<SessionRecord>, card: Readonly<Card>) => Promise<LandedUpstream>;

async function mergeDetectorFor({ repoPath, repoBaseRefs }: ProjectWithSlug): Promise<MergeDetector> {
  const isMulti = (await repoShape(repoPath)).kind === "multi";
  return async ({ workspacePath }, card) => {
    const branch = branchForWorktree(workspacePath);
    if (!isMulti) {
      return detectMergedUpstream({ repoPath, worktree: workspacePath, branch, baseRef: card.baseRef });
    }
    const repos = card.repos ?? [];
    const listings = await repoBranches(repoPath, repos);
    const bases = resolveRepoBaseRefs(repos, card.repoBaseRefs, repoBaseRefs, listings, card.baseRef);
    const results: LandedUpstream[] = [];
    for (const repo of repos) {
      const checkout = { repoPath: join(repoPath, repo), worktree: join(workspacePath, repo) };
      results.push(await detectMergedUpstream({ ...checkout, branch, baseRef: bases[repo] ?? "" }));
    }
    // The card only counts as merged if it is merged in all repositories.
    return results.every(({ landed }) => landed) ? (results[0] ?? NOT_LANDED) : NOT_LANDED;
  };
}
