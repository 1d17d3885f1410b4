import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import { SavedText } from "../../kit/forms/saved-text.js";
import { changeSetup, registerTypedText, sendLastPatch } from "../session/setup-changes.js";

/** By session and field, kept for the life of the page. */
const texts = new Map<string, SavedText>();

interface KeptTextRules {
  sendLast: (text: string) => void;
  isComplete?: (text: string) => boolean;
}

/**
 * What is typed into a field of a session's setup. It is there again with the field until the server has taken it, and
 * whatever reads the stored record waits for it.
 */
export function keptText(
  sessionId: string,
  field: string,
  { sendLast, isComplete }: KeptTextRules,
): SavedText {
  const key = `${sessionId}/${field}`;
  const known = texts.get(key);
  if (known) return known;
  const text = new SavedText(isComplete);
  texts.set(key, text);
  registerTypedText(sessionId, {
    leave: () => text.leave(),
    store: () => text.store(),
    sendLastWords: () => text.unsent !== null && sendLast(text.unsent),
  });
  return text;
}

type TextField = "name" | "workingProjectDir" | "claudeWorkingBaseDir" | "frontloadedContext";

function patchOf(field: TextField, text: string): FocusSetupPatch {
  // Without a folder of its own, the session inherits the global one.
  return { [field]: field === "claudeWorkingBaseDir" ? text || null : text };
}

/** What `SavedField` needs for a text of the record. */
export function savedTextOf(session: FocusSession, field: TextField) {
  const { id } = session;
  return {
    stored: session[field] ?? "",
    onSave: (text: string) => changeSetup(id, patchOf(field, text)),
    text: keptText(id, field, { sendLast: (text) => sendLastPatch(id, patchOf(field, text)) }),
  };
}

/** For fields of another kind. */
export function useSetupText(session: FocusSession, field: TextField) {
  const { stored, onSave, text } = savedTextOf(session, field);
  return useSavedText(stored, onSave, text);
}
