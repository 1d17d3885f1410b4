/*
 * Shows the text of `ticketNotice` with a button that dismisses it on the server.
 */
import { Button } from "../kit/button.js";
import { rpc } from "../kit/rpc.js";
import { useAction } from "../kit/use-action.js";
import { Notice } from "../shell/cards/notice.js";
import type { OpenCard } from "./use-open-card.js";

/** Shows a problem with the card's ticket or with logging its time. */
export function TicketNotice({ open: { slug, cardId, ticketNotice } }: { open: OpenCard }) {
  const cache = rpc.useUtils();
  const dismiss = useAction(rpc.marrowby.dismissTicketSyncNotice, {
    // The notice comes from this query by way of `useOpenCard`, so it goes once the fresh answer
    // has no entry for the card.
    onDone: () => cache.marrowby.ticketSyncNotices.invalidate({ slug }),
    onFailed: () => {},
  });
  // Must stay below the hooks, which React needs in the same order on each render.
  if (!ticketNotice) return null;
  return (
    <Notice
      actions={
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={dismiss.isBusy}
          onClick={() => dismiss.run({ slug, cardId })}
        >
          Dismiss
        </Button>
      }
    >
      {ticketNotice}
    </Notice>
  );
}
