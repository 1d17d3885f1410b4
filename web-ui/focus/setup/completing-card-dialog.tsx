import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";

interface CompletingCardDialogProps {
  willOfferLog: boolean;
}

/** The user can't close this dialog. It stays open until the server has responded. */
export function CompletingCardDialog({ willOfferLog }: CompletingCardDialogProps) {
  return (
    <Modal open isBusy size="sm" title="Completing card…" onClose={() => {}}>
      <p className="flex items-center gap-3">
        <Spinner />
        {willOfferLog
          ? "Moving the card to Done. The time-log dialog will open when this finishes — hang tight."
          : "Moving the card to Done…"}
      </p>
    </Modal>
  );
}
