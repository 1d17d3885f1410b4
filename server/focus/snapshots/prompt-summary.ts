import { truncateText } from "../../../common/truncate-text.js";
import { type ConversationEntry, userWords } from "../../agents/conversation/entry.js";

const MAX_CHARACTERS = 300;
const NO_PROMPT = /^(?:<bash-|<local-command-|\[Request interrupted)/;
/** Commands that set up a session or clear its conversation. The user's actual prompt comes after them. */
const SET_UP = /^\/(?:rename|color|clear)(?: |$)/;

/** Returns a user's message on one line. Null if it isn't a prompt, such as the output of a command. */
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

/** Returns the user's first prompt in these entries of a conversation. Null if there is none. */
export function firstUserPrompt(entries: readonly ConversationEntry[]): string | null {
  for (const entry of entries) {
    const summary = promptSummary(userWords(entry) ?? "");
    if (summary !== null && !SET_UP.test(summary)) return summary;
  }
  return null;
}
