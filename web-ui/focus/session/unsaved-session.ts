import type { FocusSession } from "../../../common/records/focus-session.js";
import { largeAnswer, server } from "../../kit/rpc.js";
import { hasUnsentText } from "../../shell/unsent-text.js";
import { storeSetup } from "./setup-changes.js";

/** All that its user put into a session, as far as it can be missed. */
const MATERIAL = [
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
const TEXTS = ["name", "workingProjectDir", "claudeWorkingBaseDir", "frontloadedContext"] as const;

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

/**
 * What leaving an unsaved session takes: nothing, a question, or that the blank one goes. The record on the page may be
 * seconds old, and another window may show the same session, so the server is asked anew. Throws when that can't be
 * told.
 */
export async function wayOut(sessionId: string): Promise<"leave" | "ask" | "discard"> {
  await storeSetup(sessionId);
  const [{ session, running }, files] = await Promise.all([
    server.focus.get.query({ sessionId }, largeAnswer),
    server.focus.listFiles.query({ sessionId }),
  ]);
  if (!session || running || session.saved || session.isTemplate) return "leave";
  const isHeld = files.length > 0 || hasUnsentText(`focus ${sessionId} `) || isWorthKeeping(session);
  return isHeld ? "ask" : "discard";
}
