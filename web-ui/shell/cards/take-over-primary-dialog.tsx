import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { refreshCards } from "./card-lists.js";

const FRESH_MS = 300_000;

export interface TakeOverPrimaryDialogProps {
  slug: string;
  cardId: string;
  /** Who the card belongs to. */
  existingName: string;
  /** A colleague's agent may work on it. */
  isBegunElsewhere: boolean;
  /** The card is the user's now. */
  onResolved: () => void;
  onClose: () => void;
}

/** Asks before a card changes hands. */
export function TakeOverPrimaryDialog(props: TakeOverPrimaryDialogProps) {
  const { slug, cardId, existingName, isBegunElsewhere, onResolved, onClose } = props;
  const me = rpc.teamwork.getMe.useQuery(undefined, { staleTime: FRESH_MS }).data;
  const change = useAction(rpc.board.setPrimaryAssignee, {
    onDone: () => {
      void refreshCards();
      onResolved();
    },
    // The dialog stays, to be tried again.
    onFailed: () => {},
  });
  return (
    <Modal
      open
      closesBeside
      size="sm"
      title={`${existingName} is the primary`}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={!me || change.isBusy}
            onClick={() => me && change.run({ slug, cardId, userId: me.id, name: me.name })}
          >
            Take over
          </Button>
        </>
      }
    >
      <p className="text-muted">
        {isBegunElsewhere && "This card was begun on another machine. "}
        {`Taking over reassigns the primary to ${me?.name ?? "you"}. Time tracking from this point forward will attribute to the new primary.`}
      </p>
    </Modal>
  );
}
