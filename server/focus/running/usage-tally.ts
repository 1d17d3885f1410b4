import { isObject, parseJson } from "../../../common/json.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { findTranscriptById } from "../../agents/agent/transcripts.js";
import { TranscriptTail } from "../live/transcript-tail.js";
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
  readonly usage: FocusUsage = {
    model: null,
    messages: 0,
    inputTokens: 0,
    outputTokens: 0,
    cacheReadTokens: 0,
    cacheCreationTokens: 0,
    costUsd: null,
    contextTokens: 0,
  };
  /** An answer of several parts is written down once for each, every time with all that it used. */
  private readonly seen = new Set<string>();
  private readonly tail: TranscriptTail;
  private hasTranscript = false;
  private hasCaughtUp = false;

  constructor(
    readonly claudeSessionId: string,
    locate: (claudeSessionId: string) => Promise<string | null>,
  ) {
    this.tail = new TranscriptTail(() => locate(claudeSessionId));
  }

  /** The first reading can take seconds, and nobody waits for it: until it is done nothing is known. */
  async read(): Promise<FocusUsage | null> {
    const reading = this.readOn();
    if (this.hasCaughtUp) await reading;
    return this.hasCaughtUp ? { ...this.usage } : null;
  }

  private async readOn(): Promise<void> {
    // What can't be read now is read the next time.
    await this.tail.each((lines) => this.add(lines)).catch(() => undefined);
    this.hasCaughtUp = this.hasTranscript;
  }

  private add(lines: string): void {
    if (!lines) return;
    this.hasTranscript = true;
    for (const line of lines.split("\n")) if (line.includes('"usage"')) this.addMessage(parseJson(line));
    this.usage.costUsd = modelCostUsd(this.usage);
  }

  private addMessage(entry: unknown): void {
    const message = isObject(entry) ? entry.message : null;
    if (!isObject(message) || !isObject(message.usage)) return;
    const { id, model, usage: used } = message;
    if (typeof id === "string") {
      if (this.seen.has(id)) return;
      this.seen.add(id);
    }
    const count = (key: string) => (typeof used[key] === "number" ? used[key] : 0);
    const input = count("input_tokens");
    const cacheRead = count("cache_read_input_tokens");
    const cacheCreation = count("cache_creation_input_tokens");
    const { usage } = this;
    usage.messages += 1;
    usage.inputTokens += input;
    usage.outputTokens += count("output_tokens");
    usage.cacheReadTokens += cacheRead;
    usage.cacheCreationTokens += cacheCreation;
    usage.contextTokens = input + cacheRead + cacheCreation;
    if (typeof model === "string" && model !== "<synthetic>") usage.model ??= model;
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
