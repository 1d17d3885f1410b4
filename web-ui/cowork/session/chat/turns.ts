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
    else if (last && last.assistantBlocks.length < MAX_BLOCKS) last.assistantBlocks.push(...blocks);
    else exchanges.push({ id: last ? id : "lead", userBlocks: [], assistantBlocks: [...blocks] });
  }
  return exchanges;
}

/** Where to begin so that about so many blocks show, counted from the end. */
export function startOfLast(exchanges: readonly Exchange[], blocks: number): number {
  let left = blocks;
  let start = exchanges.length;
  for (; start > 0 && left > 0; start--) {
    const { userBlocks, assistantBlocks } = exchanges[start - 1] ?? { userBlocks: [], assistantBlocks: [] };
    left -= userBlocks.length + assistantBlocks.length;
  }
  return start;
}

/** What the agent did last, of all that is known. */
export function lastToolLabel(turns: readonly Turn[]): string | null {
  for (let at = turns.length - 1; at >= 0; at--) {
    const tool = turns[at]?.blocks.findLast((block) => block.kind === "tool");
    if (tool) return tool.label;
  }
  return null;
}
