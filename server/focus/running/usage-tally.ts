import type { FocusSession } from "../../../common/records/focus-session.js";
import { ConversationTail } from "../../agents/conversation/conversation-tail.js";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { UseSum } from "../../agents/conversation/use-sum.js";
import { modelCostUsd } from "./model-prices.js";

/** What an agent has used in its conversation. */
export interface FocusUsage {
  /** The first model that answered. */
  model: string | null;
  messages: number;
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  /** An estimate; null for a model without a known price. */
  costUsd: number | null;
  /** What the agent had before it at its last answer. */
  contextTokens: number;
}

/** The sums of one conversation, which grow with it. */
class Tally {
  private readonly sum = new UseSum();
  private readonly tail: ConversationTail;
  private hasTranscript = false;
  private hasCaughtUp = false;

  constructor(
    readonly claudeSessionId: string,
    locate: (claudeSessionId: string) => Promise<string | null>,
  ) {
    this.tail = new ConversationTail(() => locate(claudeSessionId));
  }

  /** The first reading can take seconds, and nobody waits for it: until it is done nothing is known. */
  async read(): Promise<FocusUsage | null> {
    const reading = this.readOn();
    if (this.hasCaughtUp) await reading;
    return this.hasCaughtUp ? this.usage() : null;
  }

  private async readOn(): Promise<void> {
    const add = (entries: readonly ConversationEntry[]) => {
      this.hasTranscript = true;
      for (const entry of entries) this.sum.add(entry);
    };
    // What can't be read now is read the next time.
    await this.tail.each(add).catch(() => undefined);
    this.hasCaughtUp = this.hasTranscript;
  }

  private usage(): FocusUsage {
    const { answers, inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens, contextTokens } =
      this.sum;
    const model = this.sum.model ?? null;
    const tokens = { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens };
    return {
      model,
      messages: answers,
      ...tokens,
      costUsd: modelCostUsd({ model, ...tokens }),
      contextTokens,
    };
  }
}

/** What the agents of all sessions have used, read from their conversations as these grow. */
export class FocusUsageTally {
  private readonly tallies = new Map<string, Tally>();

  constructor(private readonly locate: typeof findTranscriptById = findTranscriptById) {}

  /** Null for a session without an agent's conversation, and while a conversation is read for the first time. */
  async read({ id, runtime, claudeSessionId }: FocusSession): Promise<FocusUsage | null> {
    if (runtime !== "claude" || !claudeSessionId) {
      this.forget(id);
      return null;
    }
    let tally = this.tallies.get(id);
    if (tally?.claudeSessionId !== claudeSessionId) {
      tally = new Tally(claudeSessionId, this.locate);
      this.tallies.set(id, tally);
    }
    return tally.read();
  }

  forget(sessionId: string): void {
    this.tallies.delete(sessionId);
  }
}
