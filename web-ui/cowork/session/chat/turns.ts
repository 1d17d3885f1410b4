import type { RpcOutputs } from "../../../kit/rpc.js";

export type TranscriptAnswer = RpcOutputs["coworker"]["sessionTranscript"];
export type Turn = TranscriptAnswer["turns"][number];
export type Block = Turn["blocks"][number];

/** What the user said, and what the agent did and said in response. */
export interface Exchange {
  id: string;
  userBlocks: readonly Block[];
  assistantBlocks: readonly Block[];
}

/**
 * About how many blocks an exchange can have. This limits how much renders again when the agent adds something, because
 * it may work on one request for hours.
 */
const MAX_BLOCKS = 30;

/**
 * Adds the new turns to those that are shown. Returns the same list if nothing is new. If `reset` or `isRestart` is
 * set, the new turns replace the old ones.
 */
export function mergeTranscriptTurns(
  shown: readonly Turn[],
  { turns, reset }: Pick<TranscriptAnswer, "turns" | "reset">,
  isRestart = false,
): readonly Turn[] {
  if (reset || isRestart) return turns;
  if (turns.length === 0) return shown;
  const known = new Set(shown.map(({ id }) => id));
  const added = turns.filter(({ id }) => !known.has(id));
  return added.length > 0 ? [...shown, ...added] : shown;
}

/**
 * Groups turns into exchanges. A long answer becomes several exchanges, of which only the first has the user's text.
 */
export function groupTranscriptTurns(turns: readonly Turn[]): Exchange[] {
  const exchanges: (Exchange & { assistantBlocks: Block[] })[] = [];
  for (const { id, role, blocks } of turns) {
    const last = exchanges.at(-1);
    if (role === "user") exchanges.push({ id, userBlocks: blocks, assistantBlocks: [] });
    else if (last && answerQuestion(last.assistantBlocks, blocks)) continue;
    else if (last && last.assistantBlocks.length < MAX_BLOCKS) last.assistantBlocks.push(...blocks);
    else exchanges.push({ id: last ? id : "lead", userBlocks: [], assistantBlocks: [...blocks] });
  }
  return exchanges;
}

/** If the turn answers a question, replaces the open question by the answered one. Otherwise returns false. */
function answerQuestion(shown: Block[], [block]: readonly Block[]): boolean {
  const question = block?.kind === "tool" ? block.answers : undefined;
  const at = shown.findLastIndex((other) => other.kind === "tool" && other.label === question);
  if (!block || question === undefined || at < 0) return false;
  shown[at] = block;
  return true;
}

/** Splits a conversation into portions that each render quickly. */
export function portionsOf(exchanges: readonly Exchange[]): Exchange[][] {
  const portions: Exchange[][] = [];
  let room = 0;
  for (const exchange of exchanges) {
    const portion = portions.at(-1);
    if (portion && room > 0) portion.push(exchange);
    else {
      portions.push([exchange]);
      room = MAX_BLOCKS;
    }
    room -= exchange.userBlocks.length + exchange.assistantBlocks.length;
  }
  return portions;
}

/** Returns what the agent is doing now. Null if it has written a text since, or if its question has been answered. */
export function lastToolLabel(turns: readonly Turn[]): string | null {
  const last = turns.at(-1)?.blocks.at(-1);
  return last?.kind === "tool" && !last.answers ? last.label : null;
}
