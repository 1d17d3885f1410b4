import { isTurnOpen } from "../../../common/open-turn.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import { bringConversation } from "../conversation/bring-conversation.js";
import {
  conversationsOf,
  findTranscriptById,
  newestConversation,
} from "../conversation/find-conversation.js";
import { endsWithAnswer } from "../conversation/last-notice.js";
import { cardWorktreeDir } from "../worktrees/worktrees.js";
import type { Conversation } from "./agent-command.js";
import type { CardSession } from "./card-session.js";
import type { KnownWork } from "./choose-course.js";
import { endsWithPrompt, markOfPrompt } from "./given-prompt.js";

/** Said to an agent that has more to do, and nothing else is to be said. */
export const CONTINUE = "Continue with the task.";

/** What this machine has of a card's earlier agent. */
export interface EarlierWork {
  record: Readonly<SessionRecord> | null;
  /** Where its conversation was led. */
  folder: string;
  /** Null when there is none to go on with. */
  conversation: Conversation | null;
  /** What the agent was not given yet. */
  owed: readonly string[];
  known: KnownWork;
}

/** Looked up before any folder is made: in another folder, another conversation would be the newest. */
export async function findEarlierWork(
  { card, cardId, sessions }: CardSession,
  { isStart }: { isStart: boolean },
): Promise<EarlierWork> {
  const record = await sessions.get(cardId);
  const folder = record?.workspacePath ?? (await cardWorktreeDir(cardId));
  const keepsChats = getAgentDescriptor(card.agent).transcript;
  const conversation = keepsChats ? await findConversation(record, folder, isStart) : null;
  const owed = record ? owedTexts(record) : [];
  // It was cut off before anything was said.
  const isUnspoken = keepsChats && !conversation && owed.length > 0 && record?.awaitingFirstTurn === true;
  const { givenPrompt } = record ?? {};
  return {
    record,
    folder,
    conversation,
    owed,
    known: {
      conversation: conversation ? "here" : isUnspoken ? "unspoken" : "gone",
      hasMoved: isCardsOwn(folder, cardId) !== (card.isolation === "worktree"),
      isCompleted: record?.state === "completed",
      // Where nobody noted it, to say it twice does no harm.
      isPromptChanged: givenPrompt === undefined ? isStart : givenPrompt !== markOfPrompt(card.prompt),
      isPromptOwed: givenPrompt !== undefined && owed.some((text) => endsWithPrompt(text, givenPrompt)),
      isOwed: owed.length > 0,
      isTurnOpen: record !== null && (isTurnOpen(record) || (await wasCutOff(record))),
    },
  };
}

/**
 * A session that an earlier version has paused doesn't say whether its agent was through, as with cards that stay in
 * progress when they are. Its conversation does.
 */
async function wasCutOff(record: Readonly<SessionRecord>): Promise<boolean> {
  const isUnclear = record.state === "paused" && !record.isMarked && !record.turn;
  return isUnclear && !(await endsWithAnswer(record));
}

/** A worktree is named after its card, and a project's folder is not. */
function isCardsOwn(folder: string, cardId: string): boolean {
  return taskIdFromLabel(folder) === cardId;
}

async function findConversation(
  record: Readonly<SessionRecord> | null,
  folder: string,
  isStart: boolean,
): Promise<Conversation | null> {
  if (!record) {
    // A start needs none. Who wants to go on may have lost the record alone.
    const last = isStart ? null : await newestConversation(folder);
    return last && { kind: "resume", sessionId: last.id };
  }
  const { claudeSessionId: sessionId } = record;
  if (sessionId) return (await findTranscriptById(sessionId)) ? { kind: "resume", sessionId } : null;
  return (await conversationsOf(folder)).length > 0 ? { kind: "continue" } : null;
}

/** What an agent is still to be told. */
export function owedTexts({
  isMarked,
  awaitingFirstTurn,
  pendingPrompt = [],
}: Pick<SessionRecord, "isMarked" | "awaitingFirstTurn" | "pendingPrompt">): readonly string[] {
  // Before the mark, a text stayed for a moment when the agent had it already.
  return isMarked || awaitingFirstTurn ? pendingPrompt : [];
}

/** What is left of the owed texts for an agent that gets the card's prompt anew. */
export function besidePrompt({ owed, record }: EarlierWork): readonly string[] {
  const { givenPrompt } = record ?? {};
  const at = givenPrompt === undefined ? -1 : owed.findLastIndex((text) => endsWithPrompt(text, givenPrompt));
  return owed.slice(at + 1).filter((text) => text !== CONTINUE);
}

/** Moves the conversation to where the agent will look for it, when it goes on in another folder than before. */
export async function bring(
  { conversation, folder }: Pick<EarlierWork, "conversation" | "folder">,
  workspace: string,
): Promise<Conversation> {
  if (!conversation || conversation.kind === "new") return { kind: "new" };
  if (conversation.kind === "continue" && workspace === folder) return conversation;
  const sessionId =
    conversation.kind === "resume" ? conversation.sessionId : (await newestConversation(folder))?.id;
  await bringConversation(sessionId, workspace);
  return sessionId ? { kind: "resume", sessionId } : conversation;
}
