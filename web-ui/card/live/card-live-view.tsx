import { ConsoleUtilities } from "../card-sections.js";
import { roomForStrip } from "../console/strip-room.js";
import { saveClip } from "../save-clip.js";
import { TicketNotice } from "../ticket-notice.js";
import type { OpenCard } from "../use-open-card.js";
import { CardLine } from "./card-line.js";
import { CardTerminal, type TerminalFace } from "./card-terminal.js";

interface CardLiveViewProps {
  open: OpenCard;
  /** Each new number moves the keyboard focus to the terminal. */
  focusTrigger: number;
  face: TerminalFace;
  onFace: (face: TerminalFace) => void;
  /** Whether the user first has to answer a question about the card's completion. */
  hasAnswers: boolean;
}

/** Shows a card's terminal, and its status below. Doesn't wait until the card is loaded. */
export function CardLiveView({ open, focusTrigger, face, onFace, hasAnswers }: CardLiveViewProps) {
  const { slug, cardId, title = cardId } = open;
  return (
    <>
      {/* The terminal is at least twelve lines high, because an agent needs them to ask for permission to run a command. */}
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
          onCopy={(text) => saveClip({ slug, text, cardId, cardTitle: title })}
        />
        <ConsoleUtilities slug={slug} expanded top={0} onExpand={() => {}} />
      </div>
      <TicketNotice open={open} />
      <CardLine open={open} isAgentGone={face !== "agent"} />
    </>
  );
}
