import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

export interface OldMessage {
  isUser: boolean;
  text: string;
}

/** Returns the messages of a chat from an earlier version, in which chats had no agents. */
export function messagesOf(item: CoworkItem): OldMessage[] {
  if (item.kind !== "old-chat") return [];
  return item.input.messages.flatMap(({ role, content }) =>
    content === undefined ? [] : [{ isUser: role === "user", text: content }],
  );
}

/** Returns the prompt for an agent that continues a chat from an earlier version. */
export function continuePrompt(messages: readonly OldMessage[]): string {
  return [
    "Continue this Cowork conversation in Claude Code.",
    "Conversation so far:",
    ...messages.map(({ isUser, text }) => `${isUser ? "You" : "Coworker"}: ${text}`),
  ].join("\n\n");
}
