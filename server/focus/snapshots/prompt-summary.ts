import { truncateText } from "../../../common/truncate-text.js";
import { type ConversationEntry, userWords } from "../../agents/conversation/entry.js";

const MAX_CHARACTERS = 300;
const NO_PROMPT = /^(?:<bash-|<local-command-|\[Request interrupted)/;
/** Typed when a session is set up, or to begin anew; what the user wants comes afterwards. */
const SET_UP = /^\/(?:rename|color|clear)(?: |$)/;

/** A user's message in one line; null when it is none that asks for something. */
export function promptSummary(text: string): string | null {
  const trimmed = text.trim();
  const command = textIn("command-name", trimmed);
  if (command === undefined && NO_PROMPT.test(trimmed)) return null;
  const said = command === undefined ? trimmed : `${command} ${textIn("command-args", trimmed) ?? ""}`;
  return truncateText(said, MAX_CHARACTERS) || null;
}

function textIn(element: string, text: string): string | undefined {
  const start = text.indexOf(`<${element}>`);
  const end = start === -1 ? -1 : text.indexOf(`</${element}>`, start);
  return end === -1 ? undefined : text.slice(start + element.length + 2, end);
}

/** What the user asked for first in these entries of a conversation. */
export function firstUserPrompt(entries: readonly ConversationEntry[]): string | null {
  for (const entry of entries) {
    const summary = promptSummary(userWords(entry) ?? "");
    if (summary !== null && !SET_UP.test(summary)) return summary;
  }
  return null;
}
