import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import type { SavedText } from "../../kit/forms/saved-text.js";
import { SavedTexts, type SavedTextsRules } from "../../kit/forms/saved-texts.js";
import { changeSetup, registerTypedText, sendLastPatch } from "../session/setup-changes.js";

/** The typed texts, by session and field. */
const texts = new SavedTexts("setup");

interface KeptTextRules extends SavedTextsRules {
  sendLast: (text: string, began: string) => void;
}

/**
 * Returns what the user has typed into a field of a session's setup. It is kept until the server has stored it, even if
 * the field disappears. `storeSetup` waits for that.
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
  // Null means that the session inherits the global folder.
  return { [field]: field === "claudeWorkingBaseDir" ? text || null : text };
}

/**
 * Returns the text that the user started from, if it is needed to merge the changes of others. Only the long text is
 * merged. For single lines, the latest text wins.
 */
function beganOf(field: TextField, began: string): FocusSetupPatch {
  return field === "frontloadedContext" ? { [field]: began } : {};
}

/** Returns the props that `SavedField` needs for a text of the session's setup. */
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

/** Like `savedTextOf`, but for fields that aren't a `SavedField`. */
export function useSetupText(session: FocusSession, field: TextField) {
  const { stored, onSave, text } = savedTextOf(session, field);
  return useSavedText(stored, onSave, text);
}
