import { isObject } from "../../../common/json.js";

export interface OldMessage {
  isUser: boolean;
  text: string;
}

/** Of a chat from before chats had agents of their own. */
export function messagesOf(input: unknown): OldMessage[] {
  const messages: unknown = isObject(input) ? input.messages : undefined;
  if (!Array.isArray(messages)) return [];
  return messages.flatMap((message: unknown) =>
    isObject(message) && typeof message.content === "string"
      ? [{ isUser: message.role === "user", text: message.content }]
      : [],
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
