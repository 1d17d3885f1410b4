import { withoutSpaces } from "./first-words.js";
import type { Turn } from "./turns.js";

/** A text that was sent to an agent. The conversation doesn't contain it until the agent has received it. */
export interface SentText {
  id: string;
  text: string;
  /** The id of the last known turn when the text was sent. Null if there was none. */
  after: string | null;
  /** Whether the text is still being sent, and may not reach the agent. */
  isOnItsWay?: boolean;
  /** Whether the agent has worked since the text was sent. */
  hasWorked?: boolean;
  /**
   * Whether the agent received the text while it was working, and has finished. The conversation has no turn for such a
   * text.
   */
  isTakenIn?: boolean;
}

/** Returns the texts that aren't in the conversation. Leaves out those that belong to an earlier conversation. */
export function findUnreceived(sent: readonly SentText[], turns: readonly Turn[]): SentText[] {
  const open: SentText[] = [];
  const positions = new Map(sent.length > 0 ? turns.map(({ id }, at) => [id, at]) : []);
  // The agent receives texts in the order in which they were sent, and each turn matches only one of them, or several
  // that it received at once.
  let from = 0;
  for (let at = 0; at < sent.length; ) {
    const text = sent[at];
    const known = text?.after == null ? -1 : positions.get(text.after);
    if (!text || known === undefined) {
      at++;
      continue;
    }
    const words = sent.slice(at).map((later) => withoutSpaces(later.text));
    const start = Math.max(from, known + 1);
    const found = turns.findIndex((turn, index) => index >= start && countTextsIn(turn, words) > 0);
    const turn = turns[found];
    if (turn) from = found + 1;
    // Update `after`, because an earlier text may have become a turn that wasn't known when this text was sent.
    else open.push({ ...text, after: turns[start - 1]?.id ?? null });
    at += turn ? countTextsIn(turn, words) : 1;
  }
  return open;
}

/**
 * Returns how many of these texts make up the turn, counted from the first one, because an agent may receive several at
 * once. Zero if the turn contains anything else.
 */
function countTextsIn({ role, blocks }: Turn, texts: readonly string[]): number {
  if (role !== "user") return 0;
  let rest = withoutSpaces(blocks.map((block) => (block.kind === "text" ? block.text : "")).join(""));
  for (const [at, text] of texts.entries()) {
    if (!rest.startsWith(text)) return 0;
    rest = rest.slice(text.length);
    if (rest === "") return at + 1;
  }
  return 0;
}

/**
 * Adds the texts that the agent received while it was working, each where it was sent. `isStart` is whether the turns
 * begin with the first one of the conversation.
 */
export function withTakenTexts(
  turns: readonly Turn[],
  taken: readonly SentText[],
  { isStart = true } = {},
): readonly Turn[] {
  if (taken.length === 0) return turns;
  const turnsAfter = (id: string | null) =>
    taken
      .filter(({ after }) => after === id)
      .map(({ id, text }): Turn => ({ id, role: "user", blocks: [{ kind: "text", text }] }));
  return [...(isStart ? turnsAfter(null) : []), ...turns.flatMap((turn) => [turn, ...turnsAfter(turn.id)])];
}
