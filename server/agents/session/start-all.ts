import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { DEFAULT_TASK_LIMIT, isTaskLimit } from "../../../common/records/task-limit.js";
import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { requireProject } from "../../store/projects/require-project.js";
import {
  assertFolderTrusted,
  FolderNotTrustedError,
  isFolderTrusted,
} from "../../store/trust/folder-trust.js";
import { getAgentDescriptor, isRegisteredAgent } from "../agent/agent-registry.js";
import type { AgentsContext, TeamworkPerson } from "../context.js";
import type { SharedStart } from "./agent-request.js";
import { bringAgent } from "./bring-agent.js";
import { withCardLock } from "./card-lock.js";
import {
  assertWorkingFolder,
  type CardSession,
  getSessionContext,
  type SessionContext,
} from "./card-session.js";
import { prepareAccessLines } from "./compose-prompt.js";
import { designToRevise } from "./feedback-on-design.js";
import { fetchEachBaseOnce } from "./prepare-workspace.js";
import { isAssignedTo } from "./primary-stamp.js";
import { fetchTeamKnowledge } from "./project-cloud.js";
import { reasonOf } from "./refusal.js";
import { shownState } from "./shown-state.js";

export interface StartAllResult {
  started: string[];
  skipped: { cardId: string; title: string; reason: string }[];
  count: number;
  /** The first folder that the user must allow before the skipped cards can start. */
  notAllowedFolder?: string;
}

interface Batch extends SharedStart {
  person: TeamworkPerson | null;
  freeSlots: number;
}

interface Skip {
  reason: string;
  notAllowedFolder?: string;
  /** Whether to skip all later cards as well, because the project's own folder is the problem. */
  isFinal?: true;
}

const UNKNOWN_PERSON = "Teamwork did not say whether it is assigned to you; start it by itself";

/** Starts all cards of a project's backlog that can start, and returns why the others were skipped. */
export async function startAllSessions(
  ctx: AgentsContext,
  { slug }: { slug: string },
): Promise<StartAllResult> {
  const project = await requireProject(ctx, slug);
  await assertWorkingFolder(project, "start");
  await assertFolderTrusted(project.repoPath, "all", { fresh: true });

  const board = await ctx.getBoardManager(slug);
  const cards = await board.getCards(BACKLOG_COLUMN);
  const batch = await openBatch(ctx, { slug, project }, cards);
  const result: StartAllResult = { started: [], skipped: [], count: 0 };
  let blocked: Skip | null = null;
  for (const [index, card] of cards.entries()) {
    if (!blocked && index > 0 && !(await isFolderTrusted(project.repoPath))) blocked = folderChanged(project);
    const session = await getSessionContext(ctx, slug, project, card.id);
    const skip = blocked ?? (await withCardLock(card.id, () => startOne(ctx, session, batch)));
    // Ignore a card that has left the backlog meanwhile.
    if (skip === "gone") continue;
    if (skip === null) {
      result.started.push(card.id);
      continue;
    }
    result.skipped.push({ cardId: card.id, title: card.title || card.id, reason: skip.reason });
    result.notAllowedFolder ??= skip.notAllowedFolder;
    if (skip.isFinal) blocked = skip;
  }
  return { ...result, count: result.started.length };
}

function folderChanged({ repoPath }: Pick<ProjectMeta, "repoPath">): Skip {
  const reason = "the project's folder changed and must be allowed again; start one task to review it";
  return { reason, notAllowedFolder: repoPath, isFinal: true };
}

async function openBatch(
  ctx: AgentsContext,
  session: Pick<CardSession, "slug" | "project">,
  cards: readonly Readonly<Card>[],
): Promise<Batch> {
  const sessions = await (await ctx.getSessionManager(session.slug)).list();
  const running = Object.values(sessions).filter((record) => shownState(ctx, record) === "running").length;
  const withScope = cards.some(
    ({ agent }) => isRegisteredAgent(agent) && getAgentDescriptor(agent).id === "claude",
  );
  const [person, knowledge, access] = await Promise.all([
    ctx.teamwork.me().catch(() => null),
    fetchTeamKnowledge(ctx, session, { withScope }),
    prepareAccessLines(session.slug),
  ]);
  const { maxConcurrentTasks: limit } = ctx.config;
  const freeSlots = Math.max(0, (isTaskLimit(limit) ? limit : DEFAULT_TASK_LIMIT) - running);
  return { person, freeSlots, knowledge, access, fetchBase: fetchEachBaseOnce() };
}

/**
 * Starts a card. Returns null if it was started, "gone" if it has left the backlog, and otherwise why it was skipped.
 */
async function startOne(
  ctx: AgentsContext,
  { slug, project, cardId, board, sessions }: SessionContext,
  batch: Batch,
): Promise<Skip | "gone" | null> {
  const card = await board.getCard(cardId);
  if (card?.columnId !== BACKLOG_COLUMN) return "gone";
  const skip = findSkip(project, card, batch);
  if (skip) return (await board.hasUnmetDependencies(cardId)) ? { reason: "unmet dependencies" } : skip;
  if (!(await isFolderTrusted(project.repoPath, getAgentDescriptor(card.agent).trustScope))) {
    const reason = `${agentNameOf(card)} would run programs from the project's folder; review the folder first`;
    return { reason, notAllowedFolder: project.repoPath };
  }
  const hadSlot = (await sessions.get(cardId))?.state === "running";
  try {
    await bringAgent(ctx, { slug, cardId, kind: "start", isUnattended: true, shared: batch });
  } catch (error) {
    return error instanceof FolderNotTrustedError
      ? folderSkip(project, card, error.folder)
      : { reason: reasonOf(error) };
  }
  if (!hadSlot) batch.freeSlots -= 1;
  return null;
}

/**
 * Returns why to skip a card, for reasons that only matter if a user starts many cards without looking at each. Null if
 * there is no such reason.
 */
function findSkip(project: Readonly<ProjectMeta>, card: Readonly<Card>, batch: Batch): Skip | null {
  if (designToRevise(project, card))
    return { reason: "a client's comment is applied by its design's own card; start it by itself" };
  if (!isAssignedTo(card, batch.person))
    return { reason: batch.person ? "not assigned to you" : UNKNOWN_PERSON };
  return batch.freeSlots === 0 ? { reason: "concurrency limit reached" } : null;
}

/**
 * Returns why a folder prevents a start. If it's the card's own worktree, its branch has other settings. If it's the
 * project's folder, the other cards can't start, either.
 */
function folderSkip(project: Readonly<ProjectMeta>, card: Readonly<Card>, folder: string): Skip {
  if (taskIdFromLabel(folder) !== card.id) return folderChanged(project);
  const reason = `its branch changes ${agentNameOf(card)} settings; review the folder first`;
  return { reason, notAllowedFolder: folder };
}

function agentNameOf({ agent }: Readonly<Card>): string {
  return getAgentDescriptor(agent).trustScope === "cursor" ? "Cursor" : "Claude";
}
