import { isObject, parseJson } from "../../../common/json.js";

export interface TranscriptUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  /** US dollars. */
  costUsd: number;
  model?: string;
}

/** The entry of one line of a conversation; null for a line that was cut off or is blank. */
export function parseTranscriptLine(line: string): Record<string, unknown> | null {
  if (!line.trim()) return null;
  const entry = parseJson(line);
  return isObject(entry) ? entry : null;
}

/** What a conversation used up, from its text. */
export function sumTranscriptUsage(text: string): TranscriptUsage {
  const sum = new UsageSum();
  for (const line of text.split("\n")) sum.add(parseTranscriptLine(line));
  return sum.total;
}

/** The same, entry by entry. */
export class UsageSum {
  readonly total: TranscriptUsage = {
    inputTokens: 0,
    outputTokens: 0,
    cacheReadTokens: 0,
    cacheCreationTokens: 0,
    costUsd: 0,
  };
  readonly #counted = new Set<string>();

  add(entry: Record<string, unknown> | null): void {
    if (typeof entry?.total_cost_usd === "number") this.total.costUsd = entry.total_cost_usd;
    const message = isObject(entry?.message) ? entry.message : {};
    if (!isObject(message.usage)) return;
    // An answer in several parts stands in as many lines, each with the usage of the whole.
    if (typeof message.id === "string" && this.#counted.has(message.id)) return;
    if (typeof message.id === "string") this.#counted.add(message.id);
    this.#addMessage(message.model, message.usage);
  }

  #addMessage(model: unknown, usage: Record<string, unknown>): void {
    // The agent gives errors of its own the name "<synthetic>".
    if (typeof model === "string" && model !== "<synthetic>") this.total.model ??= model;
    this.total.inputTokens += countOf(usage.input_tokens);
    this.total.outputTokens += countOf(usage.output_tokens);
    this.total.cacheReadTokens += countOf(usage.cache_read_input_tokens);
    this.total.cacheCreationTokens += countOf(usage.cache_creation_input_tokens);
  }
}

function countOf(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}
