import { BUILD_YOUR_OWN_OPENING } from "../../../../common/cowork/build-your-own.js";
import { withFileNames } from "../../../../common/cowork/chip-input-files.js";
import { commentsInPrompt } from "../../../../common/reviews/prompt-text.js";
import type { TranscriptAnswer, Turn } from "./turns.js";

type Ask<From> = (from: From) => Promise<TranscriptAnswer>;

/**
 * Removes spaces and control characters before texts are compared, because the agent may not receive them as they were
 * typed.
 */
export const withoutSpaces = (text: string) => text.replace(/[\s\p{Cc}]+/gu, "");

/**
 * Wraps `ask` so that the conversation shows the user's own words, without the instructions that Plenara added, such as
 * the rules of a chip. If `opening` is set, it replaces the first turn. The first turn of "Build Your Own" is left out,
 * because the user wrote none of it. If a turn passes a client's comments on to a design's agent, only the comments are
 * shown.
 */
export function withFirstWords<From extends { offset: number }>(
  ask: Ask<From>,
  prompt: string,
  opening = "",
): Ask<From> {
  let isPast = false;
  return async (from) => {
    const answer = await ask(from);
    if (from.offset === 0 || answer.reset) isPast = false;
    const first = isPast ? undefined : answer.turns.find(({ role }) => role === "user");
    isPast ||= first !== undefined;
    const shown = (turn: Turn): Turn[] => {
      const comments = opening && turn.role === "user" && commentsInPrompt(wordsOf(turn));
      if (comments) return [withText(turn, comments)];
      if (turn !== first) return [turn];
      return opening ? [withText(turn, opening)] : ownWords(turn, prompt);
    };
    return { ...answer, turns: answer.turns.flatMap(shown) };
  };
}

function ownWords(turn: Turn, prompt: string): Turn[] {
  const words = withoutSpaces(wordsOf(turn));
  const wanted = withoutSpaces(prompt);
  if (wanted && words.endsWith(wanted)) return [withText(turn, withFileNames(prompt.trim()))];
  return words.startsWith(withoutSpaces(BUILD_YOUR_OWN_OPENING)) ? [] : [turn];
}

const withText = (turn: Turn, text: string): Turn => ({ ...turn, blocks: [{ kind: "text", text }] });

const wordsOf = ({ blocks }: Turn) =>
  blocks.map((block) => (block.kind === "text" ? block.text : "")).join("");
