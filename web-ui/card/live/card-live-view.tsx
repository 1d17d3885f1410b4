import { ConsoleUtilities } from "../card-places.js";
import { roomForStrip } from "../console/strip-room.js";
import { keepClip } from "../keep-clip.js";
import { TicketNotice } from "../ticket-notice.js";
import type { OpenCard } from "../use-open-card.js";
import { CardLine } from "./card-line.js";
import { CardTerminal, type TerminalFace } from "./card-terminal.js";

interface CardLiveViewProps {
  open: OpenCard;
  /** Each new number gives the terminal the keyboard. */
  focusTrigger: number;
  face: TerminalFace;
  onFace: (face: TerminalFace) => void;
  /** See `BarSituation`. */
  hasAnswers: boolean;
}

/** A card whose agent works. The terminal waits for nothing else. */
export function CardLiveView({ open, focusTrigger, face, onFace, hasAnswers }: CardLiveViewProps) {
  const { slug, cardId, title = cardId } = open;
  return (
    <>
      {/* Twelve lines at least, which a question for a command needs. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only follows the focus. */}
      <div
        data-help="board#watch"
        onFocus={({ currentTarget }) => currentTarget.scrollIntoView({ block: "nearest" })}
        className={`relative flex min-h-62 flex-1 [contain:size] ${roomForStrip}`}
      >
        <CardTerminal
          taskId={cardId}
          slug={slug}
          focusTrigger={focusTrigger}
          onFace={onFace}
          hasAnswers={hasAnswers}
          onCopy={(text) => keepClip({ slug, text, cardId, cardTitle: title })}
        />
        <ConsoleUtilities slug={slug} expanded top={0} onExpand={() => {}} />
      </div>
      <TicketNotice open={open} />
      <CardLine open={open} isAgentGone={face !== "agent"} />
    </>
  );
}
