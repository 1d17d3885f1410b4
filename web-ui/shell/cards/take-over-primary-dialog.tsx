import { useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useBackdropPress } from "./backdrop-press.js";
import { refreshCards } from "./card-lists.js";

const FRESH_MS = 300_000;

export interface TakeOverPrimaryDialogProps {
  slug: string;
  cardId: string;
  /** Who the card belongs to. */
  existingName: string;
  /** The card is the user's now. */
  onResolved: () => void;
  onCancel: () => void;
}

/** Asks before a card changes hands. */
export function TakeOverPrimaryDialog(props: TakeOverPrimaryDialogProps) {
  const { slug, cardId, existingName, onResolved, onCancel } = props;
  const me = rpc.teamwork.getMe.useQuery(undefined, { staleTime: FRESH_MS }).data;
  const [isBusy, setBusy] = useState(false);
  const text = useRef<HTMLParagraphElement>(null);
  useBackdropPress(text, onCancel);
  const change = rpc.board.setPrimaryAssignee.useMutation();
  const takeOver = () => {
    if (!me || isBusy) return;
    setBusy(true);
    change
      .mutateAsync({ slug, cardId, userId: me.id, name: me.name })
      .then(() => {
        void refreshCards();
        onResolved();
      })
      .catch(() => setBusy(false));
  };
  return (
    <Modal
      open
      size="sm"
      title={`${existingName} is the primary`}
      onClose={onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
            Cancel
          </Button>
          <Button type="button" variant="primary" size="sm" disabled={!me || isBusy} onClick={takeOver}>
            Take over
          </Button>
        </>
      }
    >
      <p ref={text} className="text-muted">
        {`Taking over reassigns the primary to ${me?.name ?? "you"}. Time tracking from this point forward will attribute to the new primary.`}
      </p>
    </Modal>
  );
}
