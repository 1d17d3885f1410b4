import { type ConversationEntry, toolCalls } from "../../agents/conversation/entry.js";

/** Returns the files in an agent's tool calls, including those that it only reads. */
export function touchedPaths(entries: readonly ConversationEntry[]): string[] {
  return entries
    .flatMap(toolCalls)
    .flatMap(({ input }) => [input.file_path, input.notebook_path])
    .filter((path): path is string => typeof path === "string" && path !== "");
}
