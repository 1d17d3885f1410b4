import type { FocusSession } from "../records/focus-session.js";

/** Everything that a user can add to a session and would miss. */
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

/**
 * Whether anybody would miss an unsaved session. Callers must check for attached files themselves, because those aren't
 * part of the record.
 */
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
