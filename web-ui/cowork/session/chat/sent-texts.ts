import type { Turn } from "./turns.js";

/** A text that was sent to an agent. It stands in the conversation only once the agent has taken it up. */
export interface SentText {
  id: string;
  text: string;
  /** The last turn that was known then; null while there was none. */
  after: string | null;
  /** The agent has been at work since. */
  hasWorked?: boolean;
  /** It rests again: it has taken the text up in the middle of its work, where no turn tells of it. */
  isTakenIn?: boolean;
}

/** Neither spaces nor control characters reach the agent as they were typed. */
const squeezed = (text: string) => text.replace(/[\s\p{Cc}]+/gu, "");

/** Those that stand nowhere in the conversation. What belongs to an earlier conversation is left out too. */
export function openTexts(sent: readonly SentText[], turns: readonly Turn[]): SentText[] {
  if (sent.length === 0) return [];
  const places = new Map(turns.map(({ id }, at) => [id, at]));
  /** Texts arrive in the order in which they were sent, and each turn is the arrival of its own. */
  let from = 0;
  let rest = "";
  return sent.filter(({ text, after }) => {
    const known = after === null ? 0 : places.get(after);
    if (known === undefined) return false;
    const words = squeezed(text);
    // An agent may take up several at once.
    if (rest.startsWith(words)) {
      rest = rest.slice(words.length);
      return false;
    }
    const start = Math.max(from, after === null ? 0 : known + 1);
    const found = turns.findIndex((turn, at) => at >= start && wordsOf(turn).startsWith(words));
    const turn = turns[found];
    if (!turn) return true;
    from = found + 1;
    rest = wordsOf(turn).slice(words.length);
    return false;
  });
}

function wordsOf({ role, blocks }: Turn): string {
  if (role !== "user") return "";
  return squeezed(blocks.map((block) => (block.kind === "text" ? block.text : "")).join(""));
}

/** The turns with the texts that the agent took up while it worked, each where it was sent. */
export function withTakenTexts(turns: readonly Turn[], taken: readonly SentText[]): readonly Turn[] {
  if (taken.length === 0) return turns;
  const turnsAfter = (id: string | null) =>
    taken
      .filter(({ after }) => after === id)
      .map(({ id, text }): Turn => ({ id, role: "user", blocks: [{ kind: "text", text }] }));
  return [...turnsAfter(null), ...turns.flatMap((turn) => [turn, ...turnsAfter(turn.id)])];
}
