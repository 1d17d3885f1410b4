import { type ConversationEntry, toolCalls } from "../../agents/conversation/entry.js";

/** The files that an agent names in the calls of its tools, reading ones included. */
export function touchedPaths(entries: readonly ConversationEntry[]): string[] {
  return entries
    .flatMap(toolCalls)
    .flatMap(({ input }) => [input.file_path, input.notebook_path])
    .filter((path): path is string => typeof path === "string" && path !== "");
}
