import type { ItemViewProps } from "../item-views.js";

/** A chat from before chats had cards. */
export function ArchivedChatView({ item }: ItemViewProps) {
  return <h2>{item.title}</h2>;
}
