import { join } from "node:path";
import type { SessionRecord } from "../../../common/records/session.js";
import { entryExists } from "../../lib/file-there.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import { assertNoFocusSession } from "../cards/focus-check.js";
import type { AgentsContext } from "../context.js";
import { bringConversation } from "../conversation/bring-conversation.js";
import {
  conversationsOf,
  findTranscriptById,
  newestConversation,
} from "../conversation/find-conversation.js";
import { cardWorktreeDir } from "../git/worktrees.js";
import { adoptSession, hasLivingAgent } from "./adopt-session.js";
import { buildAgentCommand, type Conversation } from "./agent-command.js";
import { findAgentProblem } from "./agent-problem.js";
import { withCard } from "./card-queue.js";
import { assertWorkingFolder, type CardSession, sessionPlace, slugOf } from "./card-session.js";
import { launchAgent } from "./launch-agent.js";
import { isOwnWorktree, prepareFolder } from "./prepare-folder.js";
import { prepareWorkspace } from "./prepare-workspace.js";
import { otherOwnerOf, stampPrimary } from "./primary-stamp.js";
import { assertNothingUnsent, writeToLiveTerminal } from "./prompt-delivery.js";
import { assertAgentIsFree, makeWayForRevision, type Revision } from "./revision.js";

export interface ResumeInput {
  /** A project's slug or id. */
  slug: string;
  taskId: string;
  feedback?: string;
  /** The feedback holds the words of clients: a living agent then makes way for one that asks before it acts. */
  revision?: Revision;
}

/** Goes on with a card's conversation: nudges its living agent, or starts one that remembers it. */
export async function resumeSession(
  ctx: AgentsContext,
  { slug, taskId, feedback, revision }: ResumeInput,
): Promise<Readonly<SessionRecord>> {
  assertPlainName(taskId, "task id");
  return withCard(taskId, async () => {
    const session = await openCard(ctx, slug, taskId);
    await assertNoFocusSession(ctx, taskId);
    if (revision) await assertAgentIsFree(ctx, session);
    const isLive = !revision && (await hasLivingAgent(ctx, session));
    const { repoPath } = session.project;
    if (!isLive && repoPath) await assertFolderTrusted(repoPath, "all", { fresh: true });
    await stampPrimary(ctx, session, "resuming");
    if (isLive) await nudge(ctx, session, feedback);
    else await restart(ctx, session, feedback, revision);
    const record = await session.sessions.get(taskId);
    if (!record) throw new RpcError("NOT_FOUND", `Session "${taskId}" not found`);
    return record;
  });
}

async function openCard(ctx: AgentsContext, name: string, cardId: string): Promise<CardSession> {
  const slug = await slugOf(ctx, name);
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${cardId}" not found`);
  const project = await ctx.registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", `Project "${name}" not found`);
  return { ...(await sessionPlace(ctx, slug, project, cardId)), card };
}

async function nudge(ctx: AgentsContext, session: CardSession, feedback: string | undefined): Promise<void> {
  const { cardId, sessions } = session;
  const record = await sessions.get(cardId);
  await adoptSession(ctx, session);
  // An agent that still waits for its first prompt has nothing to continue with.
  const isOwed = record?.awaitingFirstTurn && record.pendingPrompt?.length;
  const text = feedback?.trim() || (isOwed ? "" : "Continue with the task.");
  if (feedback?.trim()) await assertNothingUnsent(ctx.terminalManager, cardId);
  if (text) writeToLiveTerminal(ctx.terminalManager, cardId, text);
}

async function restart(
  ctx: AgentsContext,
  opened: CardSession,
  feedback: string | undefined,
  revision: Revision | undefined,
): Promise<void> {
  const { cardId, card, project, sessions } = opened;
  await assertWorkingFolder(project, "resume");
  const problem = await findAgentProblem(card);
  if (problem) throw new RpcError("PRECONDITION_FAILED", problem.refusal);
  const agent = getAgentDescriptor(card.agent);
  if (!agent.transcript) {
    throw noTranscript(
      `${agent.label} keeps its conversation in the terminal, so there is no chat to reopen here. Start a fresh ` +
        "session (primed with synced context)?",
    );
  }
  const record = await sessions.get(cardId);
  const ownFolder = await cardWorktreeDir(cardId);
  const folder = record?.workspacePath ?? ownFolder;
  // Before any folder is made: in another folder, another conversation would be the newest.
  const conversation = record ? await findConversation(record) : await lastOf(ownFolder);
  if (!conversation) throw noTranscript(await whereChatIs(ctx, opened));

  const workspace =
    (await findWorkspace(opened, [folder, ownFolder])) ?? (await prepareWorkspace(ctx, opened));
  if (card.tools && !(await isOwnWorktree(workspace, [ownFolder, folder], project.repoPath))) {
    throw new RpcError("PRECONDITION_FAILED", "A chip run has to start in a worktree of its own.");
  }
  await prepareFolder(opened, workspace, "session.resume");
  const session = revision ? await makeWayForRevision(ctx, opened, workspace, revision) : opened;
  const brought = await bring(conversation, folder, workspace);
  const command = await buildAgentCommand(ctx, session, workspace, brought, "resume");
  if (!record) await sessions.create(cardId, workspace, card.totalTimeMs ?? 0);
  const owed = record ? owedPrompts(record) : [];
  const prompts = feedback?.trim() ? [...owed, feedback] : owed;
  await launchAgent(ctx, session, {
    workspace,
    command,
    prompts,
    ...(!revision && { said: feedback }),
    origin: "resume",
  });
  await sessions.clearInterrupted(cardId);
}

function noTranscript(sentence: string): RpcError {
  return new RpcError("PRECONDITION_FAILED", sentence, { type: "NO_LOCAL_TRANSCRIPT" });
}

async function whereChatIs(ctx: AgentsContext, { card }: CardSession): Promise<string> {
  const isElsewhere = (await otherOwnerOf(ctx, card)) !== null;
  const reason = isElsewhere
    ? "This card's chat lives on another machine."
    : "No earlier chat of this card was found on this machine.";
  return `${reason} Start a fresh session here (primed with synced context)?`;
}

/** What the agent was to be told first, and has not been. */
export function owedPrompts({
  awaitingFirstTurn,
  pendingPrompt = [],
}: Pick<SessionRecord, "awaitingFirstTurn" | "pendingPrompt">): readonly string[] {
  return awaitingFirstTurn ? pendingPrompt : [];
}

/** Null when this machine has nothing to go on with. */
async function findConversation(record: Readonly<SessionRecord>): Promise<Conversation | null> {
  const { claudeSessionId: sessionId, workspacePath } = record;
  const isThere = sessionId ? await findTranscriptById(sessionId) : (await conversationsOf(workspacePath))[0];
  if (isThere) return sessionId ? { kind: "resume", sessionId } : { kind: "continue" };
  // It was cut off before anything was said, so nothing is missing in a new one.
  return owedPrompts(record).length > 0 ? { kind: "new" } : null;
}

async function lastOf(folder: string): Promise<Conversation | null> {
  const sessionId = (await newestConversation(folder))?.id;
  return sessionId ? { kind: "resume", sessionId } : null;
}

/** To where the agent will look for it, when the session goes on in another folder than before. */
async function bring(conversation: Conversation, from: string, workspace: string): Promise<Conversation> {
  const { kind } = conversation;
  if (kind === "new" || (kind === "continue" && workspace === from)) return conversation;
  const sessionId = kind === "resume" ? conversation.sessionId : (await newestConversation(from))?.id;
  await bringConversation(sessionId, workspace);
  return sessionId ? { kind: "resume", sessionId } : conversation;
}

/** Where the session worked, as far as that is still there. */
async function findWorkspace({ card }: CardSession, folders: readonly string[]): Promise<string | null> {
  const isSingleWorktree = card.isolation === "worktree" && !card.repos?.length;
  for (const folder of folders) {
    if (await entryExists(isSingleWorktree ? join(folder, ".git") : folder)) return folder;
  }
  return null;
}
