import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import type { SavedText } from "../../kit/forms/saved-text.js";
import { SavedTexts, type SavedTextsRules } from "../../kit/forms/saved-texts.js";
import { changeSetup, registerTypedText, sendLastPatch } from "../session/setup-changes.js";

/** By session and field. */
const texts = new SavedTexts("setup");

interface KeptTextRules extends SavedTextsRules {
  sendLast: (text: string, began: string) => void;
}

/**
 * What is typed into a field of a session's setup. It is there again with the field until the server has taken it, and
 * whatever reads the stored record waits for it.
 */
export function keptText(sessionId: string, field: string, { sendLast, ...rules }: KeptTextRules): SavedText {
  return texts.textOf(`${sessionId}/${field}`, { isSentLast: true, ...rules }, (text) =>
    registerTypedText(sessionId, {
      leave: () => text.leave(),
      store: () => text.store(),
      sendLastWords: () => text.sendLast(sendLast),
    }),
  );
}

type TextField = "name" | "workingProjectDir" | "claudeWorkingBaseDir" | "frontloadedContext";

function patchOf(field: TextField, text: string): FocusSetupPatch {
  // Without a folder of its own, the session inherits the global one.
  return { [field]: field === "claudeWorkingBaseDir" ? text || null : text };
}

/** The others are a single line, of which the latest counts. */
function beganOf(field: TextField, began: string): FocusSetupPatch {
  return field === "frontloadedContext" ? { [field]: began } : {};
}

/** What `SavedField` needs for a text of the record. */
export function savedTextOf(session: FocusSession, field: TextField) {
  const { id } = session;
  const sendLast = (text: string, began: string) =>
    sendLastPatch(id, patchOf(field, text), beganOf(field, began));
  return {
    stored: session[field] ?? "",
    onSave: (text: string, began: string) => changeSetup(id, patchOf(field, text), beganOf(field, began)),
    text: keptText(id, field, { sendLast, isMerged: field === "frontloadedContext" }),
  };
}

/** For fields of another kind. */
export function useSetupText(session: FocusSession, field: TextField) {
  const { stored, onSave, text } = savedTextOf(session, field);
  return useSavedText(stored, onSave, text);
}
