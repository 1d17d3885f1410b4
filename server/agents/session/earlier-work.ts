import { isTurnOpen } from "../../../common/open-turn.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import {
  conversationsOf,
  findTranscriptById,
  newestConversation,
} from "../conversation/find-conversation.js";
import { endsWithAnswer } from "../conversation/last-notice.js";
import { moveConversation } from "../conversation/move-conversation.js";
import { cardWorktreeDir } from "../worktrees/worktrees.js";
import type { Conversation } from "./agent-command.js";
import type { CardSession } from "./card-session.js";
import type { KnownWork } from "./choose-course.js";
import { endsWithPrompt, promptChecksum } from "./given-prompt.js";

/** Sent to an agent that hasn't finished its work, if there is no other text for it. */
export const CONTINUE = "Continue with the task.";

/** What this machine has of a card's earlier agent. */
export interface EarlierWork {
  record: Readonly<SessionRecord> | null;
  /** The folder that the agent's conversation belongs to. */
  folder: string;
  /** Null if there is none to continue. */
  conversation: Conversation | null;
  /** Texts that the agent hasn't received yet. */
  owed: readonly string[];
  known: KnownWork;
}

/**
 * Finds what a card's earlier agent has left. Call this before preparing the card's folder, because that may be a new
 * one without the earlier conversation.
 */
export async function findEarlierWork(
  { card, cardId, sessions }: CardSession,
  { isStart }: { isStart: boolean },
): Promise<EarlierWork> {
  const record = await sessions.get(cardId);
  const folder = record?.workspacePath ?? (await cardWorktreeDir(cardId));
  const keepsChats = getAgentDescriptor(card.agent).transcript;
  const conversation = keepsChats ? await findConversation(record, folder, isStart) : null;
  const owed = record ? owedTexts(record) : [];
  // Whether the agent was interrupted before it received any text.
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
      // If we don't know which prompt the agent got, send it again on a start. Sending it twice does no harm.
      isPromptChanged: givenPrompt === undefined ? isStart : givenPrompt !== promptChecksum(card.prompt),
      isPromptOwed: givenPrompt !== undefined && owed.some((text) => endsWithPrompt(text, givenPrompt)),
      isOwed: owed.length > 0,
      isTurnOpen: record !== null && (isTurnOpen(record) || (await wasInterrupted(record))),
    },
  };
}

/**
 * Checks whether an agent was interrupted. Sessions that an earlier version paused don't record whether their agent had
 * finished, but the conversation shows it.
 */
async function wasInterrupted(record: Readonly<SessionRecord>): Promise<boolean> {
  const isUnclear = record.state === "paused" && !record.isMarked && !record.turn;
  return isUnclear && !(await endsWithAnswer(record));
}

/** Checks whether a folder was created for the card. A worktree is named after its card, unlike a project's folder. */
function isCardsOwn(folder: string, cardId: string): boolean {
  return taskIdFromLabel(folder) === cardId;
}

async function findConversation(
  record: Readonly<SessionRecord> | null,
  folder: string,
  isStart: boolean,
): Promise<Conversation | null> {
  if (!record) {
    // A start needs no conversation. For a resume, search for one, because maybe only the session's record was lost.
    const last = isStart ? null : await newestConversation(folder);
    return last && { kind: "resume", sessionId: last.id };
  }
  const { claudeSessionId: sessionId } = record;
  if (sessionId) return (await findTranscriptById(sessionId)) ? { kind: "resume", sessionId } : null;
  return (await conversationsOf(folder)).length > 0 ? { kind: "continue" } : null;
}

/** Returns the texts that an agent still has to receive. */
export function owedTexts({
  isMarked,
  awaitingFirstTurn,
  pendingPrompt = [],
}: Pick<SessionRecord, "isMarked" | "awaitingFirstTurn" | "pendingPrompt">): readonly string[] {
  // Ignore texts that earlier versions recorded without `isMarked`, because they kept each text for a moment after the
  // agent had received it.
  return isMarked || awaitingFirstTurn ? pendingPrompt : [];
}

/** Returns the texts after the card's prompt that the agent hasn't received. The prompt itself is sent again anyway. */
export function besidePrompt({ owed, record }: EarlierWork): readonly string[] {
  const { givenPrompt } = record ?? {};
  const at = givenPrompt === undefined ? -1 : owed.findLastIndex((text) => endsWithPrompt(text, givenPrompt));
  return owed.slice(at + 1).filter((text) => text !== CONTINUE);
}

/** Moves the conversation to where the agent will look for it, if the agent continues in another folder. */
export async function prepareConversation(
  { conversation, folder }: Pick<EarlierWork, "conversation" | "folder">,
  workspace: string,
): Promise<Conversation> {
  if (!conversation || conversation.kind === "new") return { kind: "new" };
  if (conversation.kind === "continue" && workspace === folder) return conversation;
  const sessionId =
    conversation.kind === "resume" ? conversation.sessionId : (await newestConversation(folder))?.id;
  await moveConversation(sessionId, workspace);
  return sessionId ? { kind: "resume", sessionId } : conversation;
}
