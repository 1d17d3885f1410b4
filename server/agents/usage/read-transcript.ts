import { createReadStream } from "node:fs";
import { type ActiveDay, TranscriptActivity } from "./active-spans.js";
import { parseTranscriptLine, type TranscriptUsage, UsageSum } from "./transcript-usage.js";

const PIECE_BYTES = 512 * 1024;

/**
 * What a conversation used up and when it was active. Conversations grow to hundreds of megabytes, so the file
 * is read in pieces, between which everybody else gets a turn.
 */
export async function measureTranscript(
  path: string,
): Promise<{ usage: TranscriptUsage; activity: ActiveDay[] }> {
  const usage = new UsageSum();
  const activity = new TranscriptActivity();
  const add = (line: string) => {
    const entry = parseTranscriptLine(line);
    usage.add(entry);
    activity.add(entry);
  };
  let rest = "";
  for await (const piece of createReadStream(path, { encoding: "utf8", highWaterMark: PIECE_BYTES })) {
    const lines = `${rest}${piece}`.split("\n");
    rest = lines.pop() ?? "";
    lines.forEach(add);
  }
  add(rest);
  return { usage: usage.total, activity: activity.days() };
}
