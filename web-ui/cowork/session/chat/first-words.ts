import type { TranscriptAnswer, Turn } from "./turns.js";

type Ask<From> = (from: From) => Promise<TranscriptAnswer>;

/** Neither spaces nor control characters reach the agent as they were typed. */
export const squeezed = (text: string) => text.replace(/[\s\p{Cc}]+/gu, "");

/**
 * An agent is told more than its user wrote, such as the rules of a chip. The first turn of a conversation then shows
 * the user's own words alone.
 */
export function withFirstWords<From extends { offset: number }>(ask: Ask<From>, prompt: string): Ask<From> {
  const wanted = squeezed(prompt);
  let isPast = wanted === "";
  return async (from) => {
    const answer = await ask(from);
    if (wanted && (from.offset === 0 || answer.reset)) isPast = false;
    const first = isPast ? undefined : answer.turns.find(({ role }) => role === "user");
    if (!first) return answer;
    isPast = true;
    if (!squeezed(wordsOf(first)).endsWith(wanted)) return answer;
    const shown: Turn = { ...first, blocks: [{ kind: "text", text: prompt.trim() }] };
    return { ...answer, turns: answer.turns.map((turn) => (turn === first ? shown : turn)) };
  };
}

const wordsOf = ({ blocks }: Turn) =>
  blocks.map((block) => (block.kind === "text" ? block.text : "")).join("");
