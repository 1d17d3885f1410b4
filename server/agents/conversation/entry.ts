import { isObject, type JsonObject, numberOf, parseJson, textOf } from "../../../common/json.js";

/** A part of a message: text, a tool call, or a tool's result ("answer"). */
export type EntryPart =
  { kind: "text"; text: string } | { kind: "tool"; name: string; input: JsonObject } | { kind: "answer" };

/** The user's answer to a question of the agent. */
export interface UserChoice {
  question: string;
  answer: string;
}

/** The tokens that the model used for one answer. */
export interface AnswerUse {
  /**
   * An answer with several parts has several entries, each with the same id and the usage of the whole answer. So count
   * each id only once.
   */
  answerId: string | null;
  /** Null if the agent's program wrote the entry itself, for example an error. */
  model: string | null;
  inputTokens: number;
  outputTokens: number;
  cacheCreationTokens: number;
  /** Null if the entry doesn't contain this number. */
  cacheReadTokens: number | null;
}

/**
 * One line of a conversation's file. Only this module knows the format, because the agent's vendor can change it at any
 * time.
 */
export interface ConversationEntry {
  /** Empty if the entry has none. */
  id: string;
  /** Null for entries that aren't messages, such as notes of the agent's program. */
  speaker: "user" | "assistant" | null;
  /** Null if there is no message in a format that we know. */
  parts: readonly EntryPart[] | null;
  choices: readonly UserChoice[];
  /** An ISO time; empty if the entry has none. */
  at: string;
  /** The agent's working folder at that time. */
  folder: string | null;
  /** Whether the agent's program wrote the entry in the user's name. */
  isMeta: boolean;
  /** Whether the entry is a summary that replaces everything before it. */
  isSummary: boolean;
  /** Whether the entry belongs to a subagent. */
  isSidechain: boolean;
  use: AnswerUse | null;
  /** If a turn ended with this entry, how long the turn took. Null otherwise. */
  turnMs: number | null;
  /** The cost of the whole conversation so far. */
  totalCostUsd: number | null;
}

/** Parses a line. Null if it's blank, incomplete or still being written. */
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

/**
 * Removes pictures from a long line. They are megabytes of encoded text, which take long to parse and aren't needed.
 */
function withoutPictures(line: string): string {
  if (line.length < LONG_CHARACTERS) return line;
  let kept = "";
  let at = 0;
  for (;;) {
    const begin = line.indexOf(PICTURE_BEGINS, at) + PICTURE_BEGINS.length;
    const end = begin < PICTURE_BEGINS.length ? -1 : line.indexOf('"', begin);
    if (end < 0) return kept + line.slice(at);
    // If the quote is escaped, this is an ordinary text and not a picture, so keep it.
    kept += line.slice(at, line[end - 1] === "\\" ? end : begin);
    at = end;
  }
}

export function parseEntries(lines: string): ConversationEntry[] {
  return lines.split("\n").flatMap((line) => parseEntry(line) ?? []);
}

/** Returns the text of an entry, without tool calls. */
export function wordsOf({ parts }: Pick<ConversationEntry, "parts">): string {
  return (parts ?? []).flatMap((part) => (part.kind === "text" ? [part.text] : [])).join("\n");
}

/** Returns the tools that the agent called. */
export function toolCalls({ speaker, parts }: ConversationEntry): Extract<EntryPart, { kind: "tool" }>[] {
  return speaker === "assistant" ? (parts ?? []).filter((part) => part.kind === "tool") : [];
}

/**
 * Returns what the user wrote to the agent. Null for all other entries, also for tool results and for text that the
 * agent's program added.
 */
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
