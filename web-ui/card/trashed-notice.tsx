import { TRASH_COLUMN } from "../../common/records/columns.js";
import { Notice } from "../shell/cards/notice.js";
import { dayTimeText } from "../shell/dates.js";
import type { OpenCard } from "./use-open-card.js";

/**
 * Warns that the card is in the trash while its agent is still running here. A colleague may have moved it there on
 * another machine.
 */
export function TrashedNotice({ open: { card, columnId, session } }: { open: OpenCard }) {
  const { trashedAt } = card ?? {};
  if (columnId !== TRASH_COLUMN || !trashedAt || session?.state !== "running") return null;
  const since = dayTimeText(trashedAt);
  return (
    <Notice>
      This card has been in the trash since {since}. Its agent works on, and ends a day after that. Move the
      card back to keep it.
    </Notice>
  );
}
