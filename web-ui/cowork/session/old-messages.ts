import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

export interface OldMessage {
  isUser: boolean;
  text: string;
}

/** Of a chat from before chats had agents of their own. */
export function messagesOf(item: CoworkItem): OldMessage[] {
  if (item.kind !== "old-chat") return [];
  return item.input.messages.flatMap(({ role, content }) =>
    content === undefined ? [] : [{ isUser: role === "user", text: content }],
  );
}

/** What an agent needs to know to go on with it. */
export function continuePrompt(messages: readonly OldMessage[]): string {
  return [
    "Continue this Cowork conversation in Claude Code.",
    "Conversation so far:",
    ...messages.map(({ isUser, text }) => `${isUser ? "You" : "Coworker"}: ${text}`),
  ].join("\n\n");
}
