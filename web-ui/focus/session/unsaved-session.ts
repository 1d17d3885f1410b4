import { isWorthKeeping } from "../../../common/focus/worth-keeping.js";
import { largeAnswer, server } from "../../kit/rpc.js";
import { hasUnsentText } from "../../shell/unsent-text.js";
import { hasNoteDraft } from "../rail/notes/note-drafts.js";
import { hasPromptDraft } from "../rail/prompts/prompt-drafts.js";
import { storeSetup } from "./setup-changes.js";

/**
 * Returns what has to happen when the user leaves an unsaved session: nothing, a question, or deleting the blank
 * session. Asks the server, because the record on the page may be seconds old, and another window may show the same
 * session. Throws if the server doesn't respond.
 */
export async function howToLeave(sessionId: string): Promise<"leave" | "ask" | "discard"> {
  await storeSetup(sessionId);
  const [{ session, running }, files] = await Promise.all([
    server.focus.get.query({ sessionId }, largeAnswer),
    server.focus.listFiles.query({ sessionId }),
  ]);
  if (!session || running || session.saved || session.isTemplate) return "leave";
  const isWriting =
    hasUnsentText(`focus ${sessionId} `) || hasPromptDraft(sessionId) || hasNoteDraft(sessionId);
  return isWriting || files.length > 0 || isWorthKeeping(session) ? "ask" : "discard";
}
