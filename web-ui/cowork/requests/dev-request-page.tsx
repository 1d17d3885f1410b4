/*
 * Shows one sent request: its description, the day it is needed by, its status and links to where
 * it is being handled. Everything comes from the item except the status, which `useRequestStatus`
 * polls for. Each part that depends on optional data is left out when that data is missing.
 */
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { textOf } from "../../../common/json.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { dayText } from "../../shell/dates.js";
import { openBoardCard } from "../../shell/window-events.js";
import { SessionHeader } from "../session/session-header.js";
import { useRequestStatus } from "./request-statuses.js";

interface DevRequestPageProps {
  item: Extract<CoworkItem, { kind: "dev-request" }>;
  onClose: () => void;
}

/** Shows a request to the developers. The card belongs to them, so the user can't start an agent on it here. */
export function DevRequestPage({ item, onClose }: DevRequestPageProps) {
  const { title, input, links } = item;
  // Opening the board takes both the project's slug and the card's id, so the button appears only
  // if `linkedCard` finds a card.
  const card = linkedCard(links);
  const status = useRequestStatus(item);
  const task = textOf(links?.teamworkTaskUrl);
  // Falls back to the stored text when `dayText` returns an empty string, so the user still sees
  // what was entered. If that is empty as well, the whole line is left out.
  const neededBy = dayText(input.neededBy) || input.neededBy;
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <SessionHeader title={title} onClose={onClose}>
        {status && <Badge>{status}</Badge>}
        {card && (
          <Button type="button" size="sm" onClick={() => openBoardCard(card.slug, card.cardId)}>
            Show on the board
          </Button>
        )}
      </SessionHeader>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-[46rem] flex-col gap-3 px-5 py-6">
          <p className="text-muted">The request is on the developers' board.</p>
          <p className="text-reading whitespace-pre-wrap wrap-anywhere">{input.description}</p>
          {neededBy && <p className="text-muted">Needed by {neededBy}</p>}
          {task && (
            <p>
              <ExternalLink href={task} className="sentence-link">
                Task in Teamwork
              </ExternalLink>
            </p>
          )}
        </div>
      </div>
    </div>
  );
}
