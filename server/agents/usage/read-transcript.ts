import { piecesOf } from "../conversation/read-entries.js";
import { UsageTotal } from "../conversation/usage-total.js";
import { type ActiveDay, TranscriptActivity } from "./active-spans.js";

export interface TranscriptUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  costUsd: number;
  model?: string;
}

/** Returns how many tokens a conversation used, what they cost, and when it was active. */
export async function measureTranscript(
  path: string,
): Promise<{ usage: TranscriptUsage; activity: ActiveDay[] }> {
  const sum = new UsageTotal();
  const activity = new TranscriptActivity();
  for await (const entries of piecesOf(path)) {
    for (const entry of entries) {
      sum.add(entry);
      activity.add(entry);
    }
  }
  const { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens, costUsd, model } = sum;
  const usage = { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens, costUsd, model };
  return { usage, activity: activity.days() };
}
