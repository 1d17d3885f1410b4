import { DONE_COLUMN } from "../../../common/records/columns.js";
import { Button } from "../../kit/button.js";
import { logTimeAfterwards } from "../../shell/completion/complete-card.js";
import { cardTimeDestination } from "../../shell/session-actions.js";
import { useCardTimeDestinations } from "../../shell/session-procedures.js";
import type { OpenCard } from "../use-open-card.js";
import { formatLoggedTime } from "./logged-time.js";

/** For a card in Done, shows the logged time and a button to log time. */
export function TimeButtons({ open }: { open: OpenCard }) {
  const { slug, cardId, card, project } = open;
  const destinations = useCardTimeDestinations(slug).data;
  if (!card || card.columnId !== DONE_COLUMN) return null;
  return (
    <>
      {cardTimeDestination(destinations, card)?.destination && (
        <Button type="button" size="sm" onClick={() => void logTimeAfterwards(slug, cardId)}>
          Log time
        </Button>
      )}
      {project?.teamworkFlags.timeLogging && (
        <span className="digits text-label text-muted">{`Time: ${formatLoggedTime(card.totalTimeMs ?? 0)}`}</span>
      )}
    </>
  );
}
