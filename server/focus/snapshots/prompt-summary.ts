import { truncateText } from "../../../common/truncate-text.js";
import { type ConversationEntry, userWords } from "../../agents/conversation/entry.js";

const MAX_CHARACTERS = 300;
const COMMAND = /<command-name>(.*?)<\/command-name>/s;
const COMMAND_ARGS = /<command-args>(.*?)<\/command-args>/s;
const NO_PROMPT = /^(?:<bash-|<local-command-|\[Request interrupted)/;
/** Typed when a session is set up, or to begin anew; what the user wants comes afterwards. */
const SET_UP = /^\/(?:rename|color|clear)(?: |$)/;

/** A user's message in one line; null when it is none that asks for something. */
export function promptSummary(text: string): string | null {
  const trimmed = text.trim();
  const [, command] = COMMAND.exec(trimmed) ?? [];
  if (command === undefined && NO_PROMPT.test(trimmed)) return null;
  const said = command === undefined ? trimmed : `${command} ${COMMAND_ARGS.exec(trimmed)?.[1] ?? ""}`;
  return truncateText(said, MAX_CHARACTERS) || null;
}

/** What the user asked for first in these entries of a conversation. */
export function firstUserPrompt(entries: readonly ConversationEntry[]): string | null {
  for (const entry of entries) {
    const summary = promptSummary(userWords(entry) ?? "");
    if (summary !== null && !SET_UP.test(summary)) return summary;
  }
  return null;
}
