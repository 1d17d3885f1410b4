import type { ConversationEntry } from "./entry.js";

/** Adds up the tokens and the cost of a conversation, entry by entry. */
export class UsageTotal {
  /** The first model that answered. */
  model: string | undefined;
  answers = 0;
  inputTokens = 0;
  outputTokens = 0;
  cacheReadTokens = 0;
  cacheCreationTokens = 0;
  /** The size of the context at the agent's last answer. */
  contextTokens = 0;
  /** 0 if the agent doesn't report costs. */
  costUsd = 0;
  private readonly counted = new Set<string>();

  add({ use, totalCostUsd }: ConversationEntry): void {
    this.costUsd = totalCostUsd ?? this.costUsd;
    if (!use || (use.answerId !== null && this.counted.has(use.answerId))) return;
    if (use.answerId !== null) this.counted.add(use.answerId);
    const { inputTokens, outputTokens, cacheCreationTokens } = use;
    const cacheReadTokens = use.cacheReadTokens ?? 0;
    this.model ??= use.model ?? undefined;
    this.answers += 1;
    this.inputTokens += inputTokens;
    this.outputTokens += outputTokens;
    this.cacheReadTokens += cacheReadTokens;
    this.cacheCreationTokens += cacheCreationTokens;
    this.contextTokens = inputTokens + cacheReadTokens + cacheCreationTokens;
  }
}
