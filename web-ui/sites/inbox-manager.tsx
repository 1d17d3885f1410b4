/*
 * Shows a placeholder named "Inbox" and reads none of its props.
 */
import { NotYet } from "../shell/not-yet.js";

export interface InboxManagerProps {
  onOpenCard: (projectId: string, cardId: string) => void;
}

export function InboxManager(_: InboxManagerProps) {
  return <NotYet name="Inbox" />;
}
