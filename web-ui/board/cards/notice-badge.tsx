import { Badge } from "../../kit/badge.js";
import type { TicketNotice } from "../board-records.js";

/** Shows that the card's ticket lacks something, such as the logged time or a comment. */
export function NoticeBadge({ notice }: { notice: TicketNotice | undefined }) {
  if (!notice) return null;
  return (
    <Badge tone="warn" title={notice.message}>
      {noticeText(notice.kind)}
    </Badge>
  );
}

function noticeText(kind: TicketNotice["kind"]): string {
  if (kind === "time") return "Time not logged";
  if (kind === "comment") return "Comment waits";
  return kind === "both" ? "Ticket not moved, time not logged" : "Ticket not moved";
}
