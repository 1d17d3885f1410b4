import { isObject, parseJson } from "../../../common/json.js";
import { truncateText } from "../../../common/truncate-text.js";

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

/** What the user asked for first in these lines of a transcript. */
export function firstUserPrompt(transcript: string): string | null {
  for (const line of transcript.split("\n")) {
    const text = line.includes('"user"') ? userText(line) : null;
    const summary = text === null ? null : promptSummary(text);
    if (summary !== null && !SET_UP.test(summary)) return summary;
  }
  return null;
}

/** What a person wrote; null for the answers of tools, and for what the agent tells itself. */
function userText(line: string): string | null {
  const entry = parseJson(line);
  if (!isObject(entry) || entry.type !== "user" || entry.isMeta === true || entry.isSidechain === true)
    return null;
  const content = isObject(entry.message) ? entry.message.content : null;
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return null;
  const items = content.filter(isObject);
  if (items.some(({ type }) => type === "tool_result")) return null;
  const texts = items.filter(({ type }) => type === "text").map(({ text }) => text);
  return texts.filter((text) => typeof text === "string").join("\n");
}
