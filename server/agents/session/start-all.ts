import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { DEFAULT_TASK_LIMIT, isTaskLimit } from "../../../common/records/task-limit.js";
import { errorMessage } from "../../lib/log.js";
import { requireProjectWithSlug } from "../../store/projects/require-project.js";
import {
  assertFolderTrusted,
  FolderNotTrustedError,
  isFolderTrusted,
} from "../../store/trust/folder-trust.js";
import { getAgentDescriptor, isRegisteredAgent } from "../agent/agent-registry.js";
import { assertNoFocusSession } from "../cards/focus-check.js";
import { startTakenCard } from "../cards/take-card.js";
import type { AgentsContext, TeamworkPerson } from "../context.js";
import { cardWorktreeDir } from "../git/worktrees.js";
import { adoptSession } from "./adopt-session.js";
import { buildAgentCommand } from "./agent-command.js";
import { findAgentProblem } from "./agent-problem.js";
import { isCardStopped, withCard } from "./card-queue.js";
import { assertWorkingFolder, type CardSession, type SessionPlace, sessionPlace } from "./card-session.js";
import { type AccessLines, composeBatchPrompt, prepareAccessLines } from "./compose-prompt.js";
import { designToRevise } from "./feedback-on-design.js";
import { launchAgent } from "./launch-agent.js";
import { isOwnWorktree, prepareFolder } from "./prepare-folder.js";
import { type BaseFetch, fetchEachBaseOnce, prepareWorkspace } from "./prepare-workspace.js";
import { isAssignedTo, otherOwnerOf, stampPrimary } from "./primary-stamp.js";
import { fetchTeamKnowledge, matchToScope, type TeamKnowledge } from "./project-cloud.js";
import { shownState } from "./shown-state.js";

export interface StartAllResult {
  started: string[];
  skipped: { cardId: string; title: string; reason: string }[];
  count: number;
  /** The first folder that the user has to allow before the skipped cards can start. */
  notAllowedFolder?: string;
}

/** What the cards that start together share. */
interface Batch {
  person: TeamworkPerson | null;
  freeSlots: number;
  knowledge: TeamKnowledge;
  access: AccessLines;
  fetchBase: BaseFetch;
}

interface Skip {
  reason: string;
  notAllowedFolder?: string;
  /** The project's own folder is in the way, and so it is for every later card. */
  isFinal?: true;
  /** A colleague's agent works on it. */
  isElsewhere?: true;
}

const UNKNOWN_PERSON = "Teamwork did not say whether it is assigned to you; start it by itself";

/** Starts the cards of a project's Backlog, as far as they may start, and says why the others were left. */
export async function startAllSessions(ctx: AgentsContext, input: { slug: string }): Promise<StartAllResult> {
  const { slug, project } = await requireProjectWithSlug(ctx, input.slug);
  await assertWorkingFolder(project, "start");
  await assertFolderTrusted(project.repoPath, "all", { fresh: true });

  const board = await ctx.getBoardManager(slug);
  const cards = await board.getCards(BACKLOG_COLUMN);
  const batch = await openBatch(ctx, { slug, project }, cards);
  const result: StartAllResult = { started: [], skipped: [], count: 0 };
  let blocked: Skip | null = null;
  for (const [index, card] of cards.entries()) {
    if (!blocked && index > 0 && !(await isFolderTrusted(project.repoPath))) blocked = folderChanged(project);
    const place = await sessionPlace(ctx, slug, project, card.id);
    const skip = blocked ?? (await withCard(card.id, () => startOne(ctx, place, batch)));
    // Somebody else may have taken the card from the Backlog meanwhile.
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
  place: Pick<CardSession, "slug" | "project">,
  cards: readonly Readonly<Card>[],
): Promise<Batch> {
  const sessions = await (await ctx.getSessionManager(place.slug)).list();
  const running = Object.values(sessions).filter((record) => shownState(ctx, record) === "running").length;
  const withScope = cards.some(
    ({ agent }) => isRegisteredAgent(agent) && getAgentDescriptor(agent).id === "claude",
  );
  const [person, knowledge, access] = await Promise.all([
    ctx.teamwork.me().catch(() => null),
    fetchTeamKnowledge(ctx, place, { withScope }),
    prepareAccessLines(place.slug),
  ]);
  const { maxConcurrentTasks: limit } = ctx.config;
  const freeSlots = Math.max(0, (isTaskLimit(limit) ? limit : DEFAULT_TASK_LIMIT) - running);
  return { person, freeSlots, knowledge, access, fetchBase: fetchEachBaseOnce() };
}

/** Null for a card that is at work now. */
async function startOne(
  ctx: AgentsContext,
  place: SessionPlace,
  batch: Batch,
): Promise<Skip | "gone" | null> {
  const { cardId, project, board, sessions } = place;
  const card = await board.getCard(cardId);
  if (card?.columnId !== BACKLOG_COLUMN) return "gone";
  const session: CardSession = { ...place, card };
  if (await board.hasUnmetDependencies(cardId)) return { reason: "unmet dependencies" };
  if (designToRevise(project, card))
    return { reason: "a client's comment is applied by its design's own card; start it by itself" };
  if (!isAssignedTo(card, batch.person))
    return { reason: batch.person ? "not assigned to you" : UNKNOWN_PERSON };
  if (batch.freeSlots === 0) return { reason: "concurrency limit reached" };
  const problem = (await findAgentProblem(card)) ?? (await findFocusSession(ctx, cardId));
  if (problem) return problem;
  if (!(await isFolderTrusted(project.repoPath, getAgentDescriptor(card.agent).trustScope))) {
    const reason = `${agentNameOf(card)} would run programs from the project's folder; review the folder first`;
    return { reason, notAllowedFolder: project.repoPath };
  }

  const hadSlot = (await sessions.get(cardId))?.state === "running";
  try {
    if (await adoptSession(ctx, session)) {
      if (!hadSlot) batch.freeSlots -= 1;
      return null;
    }
  } catch (error) {
    if (error instanceof FolderNotTrustedError) return folderChanged(project);
    return { reason: errorMessage(error) };
  }
  return startTakenCard(
    place,
    async () => {
      await stampPrimary(ctx, session);
      return prepareAndStart(ctx, session, batch);
    },
    (skip) => skip === null || skip.isElsewhere === true,
  );
}

async function prepareAndStart(ctx: AgentsContext, session: CardSession, batch: Batch): Promise<Skip | null> {
  const { cardId, card, project } = session;
  const agent = agentNameOf(card);
  let workspace: string;
  try {
    workspace = await prepareWorkspace(ctx, session, batch.fetchBase);
  } catch (error) {
    if (error instanceof FolderNotTrustedError) return folderChanged(project);
    return { reason: errorMessage(error) };
  }
  if (card.tools && !(await isOwnWorktree(workspace, [await cardWorktreeDir(cardId)], project.repoPath))) {
    return { reason: "A chip run has to start in a worktree of its own." };
  }
  try {
    await prepareFolder(session, workspace, "session.startAll");
  } catch (error) {
    if (!(error instanceof FolderNotTrustedError)) throw error;
    const reason = `its branch changes ${agent} settings; review the folder first`;
    return { reason, notAllowedFolder: workspace };
  }
  // A colleague can have pressed the same in that very moment. The last name counts on both machines.
  const now = card.primaryAssigneeName || !project.cloudSynced ? null : await session.board.getCard(cardId);
  const owner = now && (await otherOwnerOf(ctx, now));
  if (owner) return { reason: `${owner} has just started it`, isElsewhere: true };
  try {
    await start(ctx, session, workspace, batch);
  } catch (error) {
    if (!isCardStopped(cardId)) throw error;
    return { reason: errorMessage(error) };
  }
  batch.freeSlots -= 1;
  return null;
}

function agentNameOf({ agent }: Readonly<Card>): string {
  return getAgentDescriptor(agent).trustScope === "cursor" ? "Cursor" : "Claude";
}

async function findFocusSession(ctx: AgentsContext, cardId: string): Promise<Skip | null> {
  return assertNoFocusSession(ctx, cardId).then(
    () => null,
    (error: unknown) => ({ reason: errorMessage(error) }),
  );
}

async function start(
  ctx: AgentsContext,
  session: CardSession,
  workspace: string,
  { knowledge, access }: Batch,
): Promise<void> {
  const { cardId, card, sessions } = session;
  await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);
  const command = await buildAgentCommand(ctx, session, workspace, { kind: "new" }, "start-all");
  const { emulatorLine } = command;
  const prompt = await composeBatchPrompt(ctx, session, { workspace, knowledge, access, emulatorLine });
  await launchAgent(ctx, session, { workspace, command, prompts: [prompt], origin: "start-all" });
  matchToScope(ctx, session);
}
