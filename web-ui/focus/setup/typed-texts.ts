import type { JsonObject } from "../../../common/json.js";
import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";
import { keepOverReload } from "../../kit/forms/over-reload.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import { SavedText } from "../../kit/forms/saved-text.js";
import { changeSetup, registerTypedText, sendLastPatch } from "../session/setup-changes.js";

/** By session and field, kept for the life of the page. */
const texts = new Map<string, SavedText>();

/** Refused texts of the page before this one, until their field is shown. */
const left: JsonObject = keepOverReload("plenara:setupTexts", () => ({
  ...left,
  ...Object.fromEntries([...texts].flatMap(([key, text]) => (text.left ? [[key, text.left]] : []))),
}));

interface KeptTextRules {
  sendLast: (text: string, began: string) => void;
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
  const { draft, error, isClash, began } = Object(left[key]);
  if (typeof draft === "string") text.resume({ draft, error, isClash, began });
  delete left[key];
  registerTypedText(sessionId, {
    leave: () => text.leave(),
    store: () => text.store(),
    sendLastWords: () => text.unsent !== null && sendLast(text.unsent, text.began),
  });
  return text;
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
    text: keptText(id, field, { sendLast }),
  };
}

/** For fields of another kind. */
export function useSetupText(session: FocusSession, field: TextField) {
  const { stored, onSave, text } = savedTextOf(session, field);
  return useSavedText(stored, onSave, text);
}
