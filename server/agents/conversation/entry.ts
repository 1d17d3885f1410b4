import { isObject, type JsonObject, numberOf, parseJson, textOf } from "../../../common/json.js";

/** Something that was said: words, the call of a tool, or what the tool answered. */
export type EntryPart =
  { kind: "text"; text: string } | { kind: "tool"; name: string; input: JsonObject } | { kind: "answer" };

/** What the user has answered to a question of the agent. */
export interface UserChoice {
  question: string;
  answer: string;
}

/** What the model used for one answer. */
export interface AnswerUse {
  /** An answer of several parts stands in as many entries, each with the use of the whole. */
  answerId: string | null;
  /** Null for what the agent wrote itself, such as an error. */
  model: string | null;
  inputTokens: number;
  outputTokens: number;
  cacheCreationTokens: number;
  /** Null when the entry doesn't say. */
  cacheReadTokens: number | null;
}

/**
 * One line of a conversation's file. The agent's makers change that format as they like, so nothing else in the
 * program knows it.
 */
export interface ConversationEntry {
  /** Empty when it has none. */
  id: string;
  /** Null for notes of the agent that nobody said. */
  speaker: "user" | "assistant" | null;
  /** Null when nothing was said in a form that we know. */
  parts: readonly EntryPart[] | null;
  choices: readonly UserChoice[];
  /** An ISO time; empty when the entry doesn't say. */
  at: string;
  /** Where the agent was then. */
  folder: string | null;
  /** Said in the user's place by the agent itself. */
  isMeta: boolean;
  /** Takes the place of all that was said before. */
  isSummary: boolean;
  /** Of a helper that the agent started. */
  isSidechain: boolean;
  use: AnswerUse | null;
  /** How long the turn was that ended here. */
  turnMs: number | null;
  /** What the whole conversation has cost so far. */
  totalCostUsd: number | null;
}

/** Null for a line that is blank, was cut off, or is still being written. */
export function parseEntry(line: string): ConversationEntry | null {
  const entry = line.trim() ? parseJson(withoutPictures(line)) : null;
  if (!isObject(entry)) return null;
  const { type, subtype, durationMs, cwd } = entry;
  const message = isObject(entry.message) ? entry.message : {};
  return {
    id: textOf(entry.uuid),
    speaker: type === "user" || type === "assistant" ? type : null,
    parts: partsOf(message.content),
    choices: choicesOf(entry.toolUseResult),
    at: textOf(entry.timestamp),
    folder: textOf(cwd) || null,
    isMeta: entry.isMeta === true,
    isSummary: entry.isCompactSummary === true,
    isSidechain: entry.isSidechain === true,
    use: answerUse(message),
    turnMs: type === "system" && subtype === "turn_duration" ? numberOf(durationMs) : null,
    totalCostUsd: numberOf(entry.total_cost_usd),
  };
}

const PICTURE_BEGINS = '"data":"';
const LONG_CHARACTERS = 100_000;

/** Pictures stand in their lines as megabytes of letters, which take long to parse and say nothing. */
function withoutPictures(line: string): string {
  if (line.length < LONG_CHARACTERS) return line;
  let kept = "";
  let at = 0;
  for (;;) {
    const begin = line.indexOf(PICTURE_BEGINS, at) + PICTURE_BEGINS.length;
    const end = begin < PICTURE_BEGINS.length ? -1 : line.indexOf('"', begin);
    if (end < 0) return kept + line.slice(at);
    // An escaped quote stands in other texts, and in no picture.
    kept += line.slice(at, line[end - 1] === "\\" ? end : begin);
    at = end;
  }
}

export function parseEntries(lines: string): ConversationEntry[] {
  return lines.split("\n").flatMap((line) => parseEntry(line) ?? []);
}

/** The words of an entry, without the calls of tools. */
export function wordsOf({ parts }: Pick<ConversationEntry, "parts">): string {
  return (parts ?? []).flatMap((part) => (part.kind === "text" ? [part.text] : [])).join("\n");
}

/** The tools that the agent called. */
export function toolCalls({ speaker, parts }: ConversationEntry): Extract<EntryPart, { kind: "tool" }>[] {
  return speaker === "assistant" ? (parts ?? []).filter((part) => part.kind === "tool") : [];
}

/** What a person wrote to the agent; null for the answers of tools and for what the agent tells itself. */
export function userWords(entry: ConversationEntry): string | null {
  const { speaker, parts, isMeta, isSidechain } = entry;
  if (speaker !== "user" || isMeta || isSidechain || !parts) return null;
  return parts.some(({ kind }) => kind === "answer") ? null : wordsOf(entry);
}

function partsOf(content: unknown): EntryPart[] | null {
  if (typeof content === "string") return [{ kind: "text", text: content }];
  if (!Array.isArray(content)) return null;
  return content.filter(isObject).flatMap(({ type, text, name, input }): EntryPart[] => {
    if (type === "text") return typeof text === "string" ? [{ kind: "text", text }] : [];
    if (type === "tool_use")
      return [{ kind: "tool", name: textOf(name), input: isObject(input) ? input : {} }];
    return type === "tool_result" ? [{ kind: "answer" }] : [];
  });
}

function choicesOf(result: unknown): UserChoice[] {
  if (!isObject(result) || !isObject(result.answers)) return [];
  return Object.entries(result.answers).map(([question, answer]) => ({ question, answer: textOf(answer) }));
}

function answerUse({ id, model, usage }: JsonObject): AnswerUse | null {
  if (!isObject(usage)) return null;
  return {
    answerId: typeof id === "string" ? id : null,
    model: typeof model === "string" && model !== "<synthetic>" ? model : null,
    inputTokens: numberOf(usage.input_tokens) ?? 0,
    outputTokens: numberOf(usage.output_tokens) ?? 0,
    cacheCreationTokens: numberOf(usage.cache_creation_input_tokens) ?? 0,
    cacheReadTokens: numberOf(usage.cache_read_input_tokens),
  };
}
