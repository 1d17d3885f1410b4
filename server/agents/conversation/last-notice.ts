import type { SessionRecord } from "../../../common/records/session.js";
import { wordsOf } from "./entry.js";
import { findIn, findTranscriptById } from "./find-conversation.js";
import { lastEntries } from "./read-entries.js";

const MAX_CHARACTERS = 300;

/**
 * What Claude's program wrote in the model's place at the end of a session's conversation, such as that a limit is reached.
 * Null where the model has answered, and where nobody can tell.
 */
export async function lastNotice({
  claudeSessionId,
  workspacePath,
}: Pick<SessionRecord, "claudeSessionId" | "workspacePath">): Promise<string | null> {
  try {
    const path =
      (await findIn(workspacePath, claudeSessionId)) ?? (await findTranscriptById(claudeSessionId));
    const entries = path ? await lastEntries(path) : [];
    const last = entries.findLast(({ speaker, isSidechain, isMeta }) => speaker && !isSidechain && !isMeta);
    if (last?.speaker !== "assistant" || !last.use || last.use.model !== null) return null;
    return wordsOf(last).replace(/\s+/g, " ").trim().slice(0, MAX_CHARACTERS) || null;
  } catch {
    return null;
  }
}
