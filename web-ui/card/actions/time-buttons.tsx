import { useState } from "react";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import { Button } from "../../kit/button.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import type { CardRecord } from "../../shell/cards/card-edits.js";
import { askForTime } from "../../shell/completion/complete-card.js";
import { cardTimeDestination } from "../../shell/session-actions.js";
import { useCardTimeDestinations } from "../../shell/session-procedures.js";
import type { OpenCard } from "../use-open-card.js";
import { eightDigitDate, formatLoggedTime, hoursAndMinutes } from "./logged-time.js";

/** The time of a card that is done. */
export function TimeButtons({ open }: { open: OpenCard }) {
  const { slug, cardId, card, project } = open;
  const destinations = useCardTimeDestinations(slug).data;
  if (!card || card.columnId !== DONE_COLUMN) return null;
  return (
    <>
      {cardTimeDestination(destinations, card)?.destination === "marrowby" && (
        <Button type="button" size="sm" onClick={() => void askForTime(slug, cardId)}>
          Log time
        </Button>
      )}
      {project?.teamworkFlags.timeLogging && (
        <>
          <span className="digits text-label text-muted">{`Time: ${formatLoggedTime(card.totalTimeMs ?? 0)}`}</span>
          {card.teamworkTicketId && (
            <TeamworkLogButton slug={slug} card={card} ticketId={card.teamworkTicketId} />
          )}
        </>
      )}
    </>
  );
}

function TeamworkLogButton({ slug, card, ticketId }: { slug: string; card: CardRecord; ticketId: number }) {
  const [isLogged, setLogged] = useState(false);
  const cache = rpc.useUtils();
  const log = useAction(rpc.teamwork.logTime, {
    onDone: () => {
      void cache.marrowby.ticketSyncNotices.invalidate({ slug });
      setLogged(true);
    },
  });
  const { totalTimeMs = 0 } = card;
  const send = () => {
    if (totalTimeMs === 0) return;
    const time = hoursAndMinutes(totalTimeMs);
    const date = eightDigitDate(new Date());
    log.run({ ticketId, ...time, description: card.title, date, slug, cardId: card.id });
  };
  return (
    <Button type="button" size="sm" disabled={log.isBusy} onClick={send}>
      {log.isBusy ? "Logging..." : isLogged ? "Logged!" : "Log to Teamwork"}
    </Button>
  );
}
