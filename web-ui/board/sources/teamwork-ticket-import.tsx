/*
 * Shows a dialog that turns one Teamwork ticket into the starting values of a new card. Search and
 * browse are two ways to reach a ticket, and both hand its id to the same pick function, which
 * loads the details, closes the dialog and passes the values on. The state of a pick lives here
 * rather than in the two views, so a running or failed pick is treated alike in both.
 */
import { useState } from "react";
import { quoteOutside } from "../../../common/outside/quote.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Modal } from "../../kit/modal.js";
import { Pills } from "../../kit/pills.js";
import { server } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { ErrorBox } from "./error-box.js";
import { TicketBrowser } from "./ticket-browser.js";
import type { PickProps } from "./ticket-list.js";
import { TicketSearch } from "./ticket-search.js";

const MODES = { search: "Search", browse: "Browse" } as const;

export interface TeamworkTicketImportProps {
  onClose: () => void;
  onPicked: (values: NewTaskInitialValues) => void;
}

/** Lets the user find the ticket from which a new card is created. */
export function TeamworkTicketImport({ onClose, onPicked }: TeamworkTicketImportProps) {
  const [mode, setMode] = useState<keyof typeof MODES>("search");
  const [loadingId, setLoadingId] = useState<number | null>(null);
  const [pickError, setPickError] = useState<string | null>(null);
  const isShown = useIsShown();
  // Loads the full ticket, because the lists only deliver an id. On success loadingId stays set,
  // as the dialog goes away; only a failure clears it, which unlocks the rows for another try.
  const pick = async (ticketId: number) => {
    setPickError(null);
    setLoadingId(ticketId);
    try {
      const { id, title, description } = await server.teamwork.getTicketDetail.query({ ticketId });
      // Don't open the form for the new card if the user has closed this dialog in the meantime.
      if (!isShown()) return;
      onClose();
      onPicked({
        title,
        prompt: quoteOutside("in the Teamwork ticket", description).join("\n"),
        teamworkTicketId: String(id),
        teamworkTicketTitle: title,
      });
    } catch (error) {
      setPickError(errorSentence(error, "Failed to load ticket detail"));
      setLoadingId(null);
    }
  };
  const picking: PickProps = { loadingId, onPick: (id) => void pick(id) };
  // A failed pick takes precedence over the view's own failure, so just one box appears. With
  // neither, the result is null and nothing is rendered.
  const showFailure = (failure: string | null) => {
    const text = pickError ?? failure;
    return text && <ErrorBox text={text} />;
  };
  return (
    <Modal
      open
      size="lg"
      title="From Teamwork Ticket"
      onClose={onClose}
      footer={
        <Button type="button" variant="ghost" onClick={onClose}>
          Cancel
        </Button>
      }
    >
      <div className="flex flex-col gap-4">
        <p className="text-muted">
          Pick a Teamwork ticket to seed a new card. Its title and description become the card's title and
          prompt, and the ticket stays linked.
        </p>
        <Pills
          label="Mode:"
          options={MODES}
          value={mode}
          onChange={(next) => {
            setMode(next);
            // Otherwise the error of a pick made in one mode would remain visible in the other.
            setPickError(null);
          }}
        />
        {mode === "search" ? (
          <TicketSearch {...picking} showFailure={showFailure} onSearch={() => setPickError(null)} />
        ) : (
          <TicketBrowser {...picking} showFailure={showFailure} />
        )}
      </div>
    </Modal>
  );
}
