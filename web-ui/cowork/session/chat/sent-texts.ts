import { squeezed } from "./first-words.js";
import type { Turn } from "./turns.js";

/** A text that was sent to an agent. It stands in the conversation only once the agent has taken it up. */
export interface SentText {
  id: string;
  text: string;
  /** The last turn that was known then; null while there was none. */
  after: string | null;
  /** Nobody knows yet whether there is an agent to hear it. */
  isOnItsWay?: boolean;
  /** The agent has been at work since. */
  hasWorked?: boolean;
  /** It rests again: it has taken the text up in the middle of its work, where no turn tells of it. */
  isTakenIn?: boolean;
}

/** Those that stand nowhere in the conversation. What belongs to an earlier conversation is left out too. */
export function openTexts(sent: readonly SentText[], turns: readonly Turn[]): SentText[] {
  const open: SentText[] = [];
  const places = new Map(sent.length > 0 ? turns.map(({ id }, at) => [id, at]) : []);
  // Texts arrive in the order in which they were sent, and each turn is the arrival of its own.
  let from = 0;
  for (let at = 0; at < sent.length; ) {
    const text = sent[at];
    const known = text?.after == null ? -1 : places.get(text.after);
    if (!text || known === undefined) {
      at++;
      continue;
    }
    const words = sent.slice(at).map((later) => squeezed(later.text));
    const start = Math.max(from, known + 1);
    const found = turns.findIndex((turn, place) => place >= start && textsIn(turn, words) > 0);
    const turn = turns[found];
    if (turn) from = found + 1;
    // What was sent before it may have become a turn that was not known yet.
    else open.push({ ...text, after: turns[start - 1]?.id ?? null });
    at += turn ? textsIn(turn, words) : 1;
  }
  return open;
}

/** How many of these texts a turn is made of, from the first one on: an agent may take up several at once. */
function textsIn({ role, blocks }: Turn, texts: readonly string[]): number {
  if (role !== "user") return 0;
  let rest = squeezed(blocks.map((block) => (block.kind === "text" ? block.text : "")).join(""));
  for (const [at, text] of texts.entries()) {
    if (!rest.startsWith(text)) return 0;
    rest = rest.slice(text.length);
    if (rest === "") return at + 1;
  }
  return 0;
}

/** Turns with the texts that the agent took up while it worked, each where it was sent. */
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
