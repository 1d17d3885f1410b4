import { ConsoleUtilities } from "../card-places.js";
import { roomForStrip } from "../console/strip-room.js";
import { keepClip } from "../keep-clip.js";
import { TicketNotice } from "../ticket-notice.js";
import type { OpenCard } from "../use-open-card.js";
import { CardTerminal } from "./card-terminal.js";
import { NotesPanel } from "./notes-panel.js";

interface CardLiveViewProps {
  open: OpenCard;
  /** Each new number gives the terminal the keyboard. */
  focusTrigger: number;
}

/** A card whose agent works. The terminal waits for nothing else. */
export function CardLiveView({ open, focusTrigger }: CardLiveViewProps) {
  const { slug, cardId, title = cardId } = open;
  return (
    <>
      <div className={`relative flex min-h-0 flex-1 ${roomForStrip}`}>
        <CardTerminal
          taskId={cardId}
          slug={slug}
          focusTrigger={focusTrigger}
          onCopy={(text) => keepClip({ slug, text, cardId, cardTitle: title })}
        />
        <ConsoleUtilities slug={slug} expanded top={0} onExpand={() => {}} />
      </div>
      <TicketNotice open={open} />
      <NotesPanel open={open} />
    </>
  );
}
