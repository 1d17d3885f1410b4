import { isObject, type JsonObject, textOf } from "../../../common/json.js";
import type { ConversationEntry, EntryPart, UserChoice } from "../../agents/conversation/entry.js";

export type TurnBlock =
  | { kind: "text"; text: string }
  /**
   * If the user has answered a question, `answers` is the label of the block with the question. The new block replaces
   * that one.
   */
  | { kind: "tool"; label: string; answers?: string };

/** What one side of a conversation said, in readable form. */
export interface Turn {
  id: string;
  role: "user" | "assistant";
  blocks: TurnBlock[];
}

/** Texts that begin with these tags look like the user's, but the user didn't write them. */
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

/**
 * Returns the turns of a conversation, and skips all other entries. `base` is the position of the entries in the file.
 * It becomes part of the id of turns that have none.
 */
export function turnsOf(entries: readonly ConversationEntry[], base: number): Turn[] {
  return entries.flatMap(({ id: own, speaker, parts, choices, isMeta, isSummary, isSidechain }, index) => {
    if (!speaker || isMeta || isSummary || isSidechain) return [];
    const id = own || `${base}:${index}`;
    // Show the user's answer with the agent's question, because it isn't a new request.
    if (choices.length > 0) return [{ id, role: "assistant", blocks: [answeredQuestion(choices)] }];
    const blocks = (parts ?? []).flatMap((part) => blocksOf(part, speaker));
    return blocks.length === 0 ? [] : [{ id, role: speaker, blocks }];
  });
}

function answeredQuestion(choices: readonly UserChoice[]): TurnBlock {
  return {
    kind: "tool",
    label: choices.map(({ question, answer }) => `${question} → ${answer}`).join("\n"),
    answers: questionLabel(choices.map(({ question }) => question)),
  };
}

function blocksOf(part: EntryPart, role: Turn["role"]): TurnBlock[] {
  if (part.kind === "text") return textBlock(part.text, role);
  return part.kind === "tool" ? [{ kind: "tool", label: toolLabel(part.name, part.input) }] : [];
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

/** Returns the questions that the agent asked through a tool, because the tool's name alone says nothing. */
function questionsIn({ questions }: JsonObject): string[] {
  if (!Array.isArray(questions)) return [];
  return questions.flatMap((each) => (isObject(each) && textOf(each.question)) || []);
}

const questionLabel = (questions: readonly string[]) => `Question: ${questions.join(" ")}`;

function toolLabel(name: string, given: JsonObject): string {
  const questions = questionsIn(given);
  if (questions.length > 0) return questionLabel(questions);
  const tool = name || "tool";
  const detail =
    textOf(given.command).split("\n")[0]?.slice(0, MAX_COMMAND_CHARACTERS) ||
    textOf(given.file_path).split("/").at(-1) ||
    textOf(given.path).split("/").at(-1) ||
    textOf(given.url) ||
    textOf(given.pattern);
  return detail ? `${tool}: ${detail}` : tool;
}
