import type { RpcOutputs } from "../../../kit/rpc.js";

export type TranscriptAnswer = RpcOutputs["coworker"]["sessionTranscript"];
export type Turn = TranscriptAnswer["turns"][number];
export type Block = Turn["blocks"][number];

/** What the user said, and what the agent did and said about it. */
export interface Exchange {
  id: string;
  userBlocks: readonly Block[];
  assistantBlocks: readonly Block[];
}

/** An agent may work for hours on one request. What it adds then draws no more than this anew. */
const MAX_BLOCKS = 30;

/** The same list when nothing is new. With `isRestart` the answer belongs to another conversation. */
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

/** A long answer goes on in further exchanges without words of the user. */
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

/** Puts an answered question in the place of the open one. False when these blocks are something else. */
function answerQuestion(shown: Block[], [block]: readonly Block[]): boolean {
  const question = block?.kind === "tool" ? block.answers : undefined;
  const at = shown.findLastIndex((other) => other.kind === "tool" && other.label === question);
  if (!block || question === undefined || at < 0) return false;
  shown[at] = block;
  return true;
}

/** Pieces of a conversation that are each quickly drawn. */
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

/** What the agent does now. What it did before its last words, or before an answer, is over. */
export function lastToolLabel(turns: readonly Turn[]): string | null {
  const last = turns.at(-1)?.blocks.at(-1);
  return last?.kind === "tool" && !last.answers ? last.label : null;
}
