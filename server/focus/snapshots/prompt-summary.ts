import { isObject, parseJson } from "../../../common/json.js";

const MAX_CHARACTERS = 300;
const NO_PROMPT = /^(?:<bash-|<local-command-|\[Request interrupted)/;
/** What a session's own set-up types, and what begins a conversation anew. */
const SET_UP = /^\/(?:rename|color|clear)(?:\s|$)/;

/** A user's message in one line; null for what only looks like one. */
export function promptSummary(text: string): string | null {
  const trimmed = text.trim();
  const command = /<command-name>(.*?)<\/command-name>/s.exec(trimmed)?.[1];
  if (command === undefined && NO_PROMPT.test(trimmed)) return null;
  const args = /<command-args>(.*?)<\/command-args>/s.exec(trimmed)?.[1] ?? "";
  const line = (command === undefined ? trimmed : `${command} ${args}`).replace(/\s+/g, " ").trim();
  if (line === "") return null;
  return line.length > MAX_CHARACTERS ? `${line.slice(0, MAX_CHARACTERS - 1)}…` : line;
}

/** The first thing that the user asked for in these lines of a conversation. */
export function firstUserPrompt(lines: string): string | null {
  for (const line of lines.split("\n")) {
    if (!line.includes('"user"')) continue;
    const entry = parseJson(line);
    if (!isObject(entry) || entry.type !== "user" || entry.isMeta === true || entry.isSidechain === true)
      continue;
    const text = textOf(isObject(entry.message) ? entry.message.content : null);
    const summary = text === null ? null : promptSummary(text);
    if (summary !== null && !SET_UP.test(summary)) return summary;
  }
  return null;
}

function textOf(content: unknown): string | null {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return null;
  const items = content.filter(isObject);
  if (items.some(({ type }) => type === "tool_result")) return null;
  return items
    .flatMap(({ type, text }) => (type === "text" && typeof text === "string" ? [text] : []))
    .join("\n");
}
