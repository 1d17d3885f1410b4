import type { FocusSession } from "../../../common/records/focus-session.js";
import { ConversationTail } from "../../agents/conversation/conversation-tail.js";
import type { ConversationEntry } from "../../agents/conversation/entry.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { UsageTotal } from "../../agents/conversation/usage-total.js";
import { modelCostUsd } from "./model-prices.js";

/** The tokens that an agent has used in its conversation, and what they cost. */
export interface FocusUsage {
  /** The model of the first answer. */
  model: string | null;
  messages: number;
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  /** An estimate. Null if the model's price is unknown. */
  costUsd: number | null;
  /** The size of the agent's context at its last answer. */
  contextTokens: number;
}

/** The running totals of one conversation. */
class Tally {
  private readonly sum = new UsageTotal();
  private readonly tail: ConversationTail;
  private hasTranscript = false;
  private hasCaughtUp = false;

  constructor(
    readonly claudeSessionId: string,
    locate: (claudeSessionId: string) => Promise<string | null>,
  ) {
    this.tail = new ConversationTail(() => locate(claudeSessionId));
  }

  /**
   * Returns the usage so far. Doesn't wait for the first read, which can take seconds, and returns null until it is
   * done.
   */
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
    // Ignore errors, because entries that can't be read now are read next time.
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

/** The usage of all sessions' agents. Each call only reads the new entries of a conversation. */
export class FocusUsageTally {
  private readonly tallies = new Map<string, Tally>();

  constructor(private readonly locate: typeof findTranscriptById = findTranscriptById) {}

  /**
   * Returns the usage of the session's agent. Null if the agent has no conversation, or while that is being read for
   * the first time.
   */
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
