import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { type ConversationEntry, wordsOf } from "./entry.js";
import { conversationsIn, findInWorkspace, findTranscriptById, START_SLACK_MS } from "./find-conversation.js";
import { firstEntries } from "./read-entries.js";

/**
 * Returns the ids of the conversations that may continue an earlier one. After /clear the agent writes to a new file,
 * and some versions do so whenever a conversation is resumed, but no file names its successor.
 * These candidates were created in the same folder since the earlier file last grew. They start with the same messages,
 * or with /clear if `orCleared` is true. Other conversations in the folder can also start with /clear, so only use the
 * candidates if you know that the agent has left the earlier conversation.
 */
export async function successorsOf(transcript: string, { orCleared = true } = {}): Promise<string[]> {
  const earlier = await stat(transcript).catch(() => null);
  if (!earlier) return [];
  const since = earlier.mtimeMs - START_SLACK_MS;
  const newer = (await conversationsIn(dirname(transcript))).filter(
    ({ path, createdAtMs }) => path !== transcript && createdAtMs >= since,
  );
  if (newer.length === 0) return [];
  const before = await messagesAtStart(transcript);
  const goOn = await Promise.all(newer.map(({ path }) => goesOnFrom(before, path, orCleared)));
  return newer.filter((_, at) => goOn[at]).map(({ id }) => id);
}

/**
 * Checks whether a workspace's conversation may continue an earlier one, because it starts with the same messages or
 * with /clear.
 */
export async function isSuccessor(workspace: string, earlierId: string, id: string): Promise<boolean> {
  const transcript = await findInWorkspace(workspace, id);
  if (!transcript) return false;
  const earlier = await findTranscriptById(earlierId);
  return goesOnFrom(earlier ? await messagesAtStart(earlier) : [], transcript, true);
}

const CLEAR = "<command-name>/clear</command-name>";
/**
 * How many messages to compare. Unrelated conversations may start with the same few commands, but not with this many
 * equal messages.
 */
const COMPARED_MESSAGES = 12;

async function goesOnFrom(
  earlier: readonly string[],
  transcript: string,
  orCleared: boolean,
): Promise<boolean> {
  const messages = await messagesAtStart(transcript);
  if (orCleared && messages[0]?.includes(CLEAR)) return true;
  return earlier.length > 0 && earlier.every((message, at) => message === messages[at]);
}

async function messagesAtStart(transcript: string): Promise<string[]> {
  const entries: ConversationEntry[] = await firstEntries(transcript).catch(() => []);
  return entries
    .filter(({ speaker, isMeta }) => speaker && !isMeta)
    .slice(0, COMPARED_MESSAGES)
    .map((entry) => `${entry.speaker}: ${wordsOf(entry)}`);
}
