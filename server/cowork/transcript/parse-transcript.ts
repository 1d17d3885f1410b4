import { isObject, parseJson, textOf } from "../../../common/json.js";

export type TurnBlock = { kind: "text"; text: string } | { kind: "tool"; label: string };

/** What one side of a conversation said at a time, as people read it. */
export interface Turn {
  id: string;
  role: "user" | "assistant";
  blocks: TurnBlock[];
}

/** Texts that stand in the user's place and were never written by the user. */
const HIDDEN_USER_TAGS = [
  "local-command-caveat",
  "local-command-stdout",
  "local-command-stderr",
  "command-name",
  "command-message",
  "command-args",
  "task-notification",
  "system-reminder",
  "user-prompt-submit-hook",
];

const REMINDER = { begins: "<system-reminder>", ends: "</system-reminder>" };
const MAX_COMMAND_CHARACTERS = 40;

/** Lines that are cut, or hold something else than a turn, are left out. `base` makes the ids of lines without one. */
export function parseTranscriptLines(lines: readonly string[], base: number): Turn[] {
  return lines.flatMap((line, index) => {
    const entry = parseJson(line);
    if (!isObject(entry) || entry.isSidechain === true || !isObject(entry.message)) return [];
    if (entry.type !== "user" && entry.type !== "assistant") return [];
    const { role, content } = entry.message;
    if (role !== "user" && role !== "assistant") return [];
    const blocks = blocksOf(content, role);
    if (blocks.length === 0) return [];
    const id = typeof entry.uuid === "string" && entry.uuid ? entry.uuid : `${base}:${index}`;
    return [{ id, role, blocks }];
  });
}

function blocksOf(content: unknown, role: Turn["role"]): TurnBlock[] {
  if (typeof content === "string") return textBlock(content, role);
  if (!Array.isArray(content)) return [];
  return content.flatMap((part: unknown): TurnBlock[] => {
    if (!isObject(part)) return [];
    if (part.type === "text") return textBlock(textOf(part.text), role);
    return part.type === "tool_use" ? [{ kind: "tool", label: toolLabel(part.name, part.input) }] : [];
  });
}

function textBlock(words: string, role: Turn["role"]): TurnBlock[] {
  const trimmed = words.trim();
  if (role === "user" && HIDDEN_USER_TAGS.some((tag) => trimmed.startsWith(`<${tag}>`))) return [];
  const text = role === "user" ? withoutReminders(trimmed).trim() : trimmed;
  return text ? [{ kind: "text", text }] : [];
}

function withoutReminders(text: string): string {
  let kept = "";
  let at = 0;
  for (;;) {
    const start = text.indexOf(REMINDER.begins, at);
    const end = start < 0 ? -1 : text.indexOf(REMINDER.ends, start);
    if (end < 0) return kept + text.slice(at);
    kept += text.slice(at, start);
    at = end + REMINDER.ends.length;
  }
}

function toolLabel(name: unknown, input: unknown): string {
  const tool = textOf(name) || "tool";
  const given = isObject(input) ? input : {};
  const detail =
    textOf(given.command).split("\n")[0]?.slice(0, MAX_COMMAND_CHARACTERS) ||
    textOf(given.file_path).split("/").at(-1) ||
    textOf(given.path).split("/").at(-1) ||
    textOf(given.url) ||
    textOf(given.pattern);
  return detail ? `${tool}: ${detail}` : tool;
}
