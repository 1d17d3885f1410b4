import type { FocusSession } from "../records/focus-session.js";

/** All that its user put into a session, as far as it can be missed. */
const MATERIAL = [
  "earlierConversations",
  "injections",
  "notes",
  "clips",
  "skills",
  "mcpServers",
  "detectedMcp",
  "children",
  "bookmarks",
  "timeEntries",
  "reviewComments",
] as const satisfies readonly (keyof FocusSession)[];
const TEXTS = [
  "name",
  "workingProjectDir",
  "claudeWorkingBaseDir",
  "frontloadedContext",
  "claudeSessionId",
] as const;

/** Whether anybody would miss a session that nobody saved. Its attached files are not part of the record. */
export function isWorthKeeping(session: FocusSession): boolean {
  const { lastSpawnedAt, localLlm, cardLink } = session;
  return (
    lastSpawnedAt !== null ||
    localLlm !== undefined ||
    cardLink !== undefined ||
    MATERIAL.some((field) => session[field].length > 0) ||
    TEXTS.some((field) => !!session[field]?.trim())
  );
}
