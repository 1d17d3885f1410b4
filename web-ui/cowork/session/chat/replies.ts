import { errorSentence } from "../../../kit/error-sentence.js";
import { server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { putBack, settleInFlight, takeInFlight } from "../../draft.js";
import { isAgentBusy, isRunningStatus } from "../session-state.js";
import { isCommand } from "./agent-commands.js";
import { findUnreceived, type SentText } from "./sent-texts.js";
import type { TranscriptReader } from "./transcript-reader.js";

export interface CardOf {
  slug: string;
  cardId: string;
}

/** The texts that were sent to agents, by card id. Kept until the page is reloaded. */
const sentTexts = new KeptState<Record<string, readonly SentText[] | undefined>>({});
const NONE: readonly SentText[] = [];
let count = 0;

export const replyKey = (cardId: string) => `cowork reply ${cardId}`;

export function useSentTexts(cardId: string): readonly SentText[] {
  return useKeptState(sentTexts, (texts) => texts[cardId] ?? NONE);
}

const textsOf = (cardId: string) => sentTexts.get()[cardId] ?? NONE;

function change(cardId: string, ids: readonly string[], what: Partial<SentText> | null): void {
  const texts = textsOf(cardId).flatMap((text) =>
    ids.includes(text.id) ? (what ? [{ ...text, ...what }] : []) : [text],
  );
  sentTexts.change({ [cardId]: texts });
}

/**
 * Sends the text in the reply field to the agent. Empties the field at once, and puts the text back if the agent
 * doesn't get it.
 */
export async function sendReply(card: CardOf, reader: TranscriptReader): Promise<void> {
  const { cardId } = card;
  const textKey = replyKey(cardId);
  const text = takeInFlight(textKey);
  if (text === null) return;
  const id = `sent:${++count}`;
  if (!isCommand(text)) {
    const { turns, status } = reader.transcript.get();
    const after = turns.at(-1)?.id ?? null;
    const sent = { id, text, after, isOnItsWay: true, hasWorked: isRunningStatus(status) };
    sentTexts.change({ [cardId]: [...textsOf(cardId), sent] });
  }
  const hasArrived = await sendToAgent(card, text);
  change(cardId, [id], hasArrived ? { isOnItsWay: false } : null);
  settleInFlight(textKey, hasArrived);
  void reader.readToEnd();
}

const FINISHED = "This chat is finished. Resume it to continue.";
const PAUSED = "This chat is paused. Click Resume chat to pick it back up.";

/** Sends a text to a card's agent. Returns whether the agent got it. If not, tells the user why. */
export async function sendToAgent({ slug, cardId }: CardOf, text: string): Promise<boolean> {
  try {
    const { delivered } = await server.coworker.sendReply.mutate({ slug, cardId, text });
    if (!delivered) {
      const session = await server.coworker.sessionStatus.query({ slug, cardId }).catch(() => null);
      const isFinished = session?.status === "completed";
      showToast(isFinished ? FINISHED : PAUSED, "error");
    }
    // After this command, forget the earlier texts, because it clears the conversation and they won't appear in it any
    // more.
    if (delivered && text.trim() === "/clear") sentTexts.change({ [cardId]: NONE });
    return delivered;
  } catch (error) {
    showToast(errorSentence(error, "Could not send"), "error");
    return false;
  }
}

/**
 * Finds out what happened to texts that aren't in the conversation yet. Texts that the agent will never get go back
 * into the field.
 */
export async function followReplies(card: CardOf, reader: TranscriptReader): Promise<void> {
  const { cardId } = card;
  const open = () => findUnreceived(textsOf(cardId), reader.transcript.get().turns);
  const waiting = () => open().filter(({ isOnItsWay, isTakenIn }) => !isOnItsWay && !isTakenIn);
  if (!reader.transcript.get().isRead) return;
  if (open().length === 0) sentTexts.change({ [cardId]: NONE });
  const before = waiting();
  if (before.length === 0) return;
  const session = await server.coworker.sessionStatus.query(card).catch(() => null);
  if (!session || session.status === "starting") return;
  if (isAgentBusy(session)) {
    const fresh = before.filter(({ hasWorked }) => !hasWorked);
    if (fresh.length > 0) change(cardId, idsOf(fresh), { hasWorked: true });
    return;
  }
  // Read the conversation again, because it may contain the texts by now.
  await reader.readToEnd();
  const ids = idsOf(before);
  const left = waiting().filter(({ id }) => ids.includes(id));
  if (session.alive) {
    // Also look for an answer, because the agent may have finished before we saw it working.
    const { turns } = reader.transcript.get();
    const hasAnswered = (last: string | null) =>
      turns.slice(turns.findIndex(({ id }) => id === last) + 1).some(({ role }) => role === "assistant");
    const taken = left.filter(({ hasWorked, after }) => hasWorked || hasAnswered(after));
    if (taken.length > 0) change(cardId, idsOf(taken), { isTakenIn: true });
  } else if (left.length > 0) {
    change(cardId, idsOf(left), null);
    putBack(replyKey(cardId), left.map(({ text }) => text).join("\n\n"));
  }
}

const idsOf = (texts: readonly SentText[]) => texts.map(({ id }) => id);
