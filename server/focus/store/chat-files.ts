/*
 * Reads and extends the chat histories of a session, which are JSON files: one for each child id,
 * and one for the local chat. Reading yields an empty list if the file holds no array, while
 * appending builds the new content from the current one inside updateJsonFile.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { FocusChildExchange, LocalChatMessage } from "../../../common/records/focus-session.js";
import { errorCode } from "../../lib/file-error.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { readJsonFile, updateJsonFile } from "../../store/json-file.js";
import { getFocusChildrenDir, getFocusLocalChatPath } from "../../store/paths.js";

export function childHistoryPath(id: string, childId: string): string {
  // The id becomes a file name, so it has to pass assertPlainName first.
  return join(getFocusChildrenDir(id), `${assertPlainName(childId, "child id")}.json`);
}

export async function readExchanges(id: string, childId: string): Promise<FocusChildExchange[]> {
  const file = await readJsonFile<{ exchanges?: FocusChildExchange[] }>(childHistoryPath(id, childId));
  return Array.isArray(file?.exchanges) ? file.exchanges : [];
}

/**
 * Adds a question and its answer to the history of a side chat. Throws if the history is damaged, so that it isn't
 * overwritten, or if the session's folder no longer exists.
 */
export async function appendExchange(
  id: string,
  childId: string,
  exchange: FocusChildExchange,
): Promise<void> {
  const path = childHistoryPath(id, childId);
  // Not recursive, so this fails if the session's folder is gone instead of creating it again.
  // From the second exchange on, the folder exists, and EEXIST is expected.
  await mkdir(getFocusChildrenDir(id), { mode: 0o700 }).catch((error: unknown) => {
    if (errorCode(error) !== "EEXIST") throw error;
  });
  await updateJsonFile<{ exchanges: FocusChildExchange[] }>(
    path,
    (current) => ({ exchanges: [...(current?.exchanges ?? []), exchange] }),
    { createFolder: false },
  );
}

export async function readMessages(id: string): Promise<LocalChatMessage[]> {
  const file = await readJsonFile<{ messages?: LocalChatMessage[] }>(getFocusLocalChatPath(id));
  return Array.isArray(file?.messages) ? file.messages : [];
}

/**
 * Adds all messages in one update, after the existing ones and in the given order. Unlike
 * appendExchange, it creates no folder first.
 */
export async function appendMessages(id: string, messages: readonly LocalChatMessage[]): Promise<void> {
  await updateJsonFile<{ messages: LocalChatMessage[] }>(
    getFocusLocalChatPath(id),
    (current) => ({ messages: [...(current?.messages ?? []), ...messages] }),
    { createFolder: false },
  );
}
