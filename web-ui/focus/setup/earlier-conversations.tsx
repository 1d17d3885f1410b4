/*
 * Offers a session's earlier conversations in a menu and hands the id of the chosen one to
 * onResume. The session record decides whether the server is asked at all, and the server's answer
 * supplies the labels.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { localTimeString, shortMonthDay } from "../../../common/time/clock.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";

interface EarlierConversationsProps {
  session: FocusSession;
  onResume: (conversation: string) => void;
}

/** Lists the conversations before the last one. A fresh start replaced each of them. */
export function EarlierConversations({ session, onResume }: EarlierConversationsProps) {
  const hasEarlier = session.earlierConversations.length > 0;
  const { data = [] } = rpc.focus.conversations.useQuery({ sessionId: session.id }, { enabled: hasEarlier });
  // Dropping the first entry leaves the earlier ones only if the answer lists the latest
  // conversation first. While the query is loading, the list is empty and the menu stays hidden.
  const earlier = data.slice(1);
  if (!hasEarlier || earlier.length === 0) return null;
  return (
    <DropdownMenu
      trigger="Earlier conversations"
      items={earlier.map((conversation) => ({
        id: conversation.id,
        label: labelOf(conversation),
        onSelect: () => onResume(conversation.id),
      }))}
    />
  );
}

function labelOf({ prompt, startedAt }: RpcOutputs["focus"]["conversations"][number]): string {
  const began = new Date(startedAt);
  // An unreadable start time becomes an empty string, which filter(Boolean) drops below, so the
  // label is then the prompt alone without a leading dot.
  const time = Number.isNaN(began.getTime()) ? "" : `${shortMonthDay(began)}, ${localTimeString(began)}`;
  return [time, prompt ?? "No words of yours"].filter(Boolean).join(" · ");
}
