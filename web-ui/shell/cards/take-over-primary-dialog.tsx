import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { refreshCards } from "./card-lists.js";

const FRESH_MS = 300_000;

export interface TakeOverPrimaryDialogProps {
  slug: string;
  cardId: string;
  /** The name of the card's owner. */
  existingName: string;
  /** Whether a colleague's agent may be working on the card. */
  isStartedElsewhere: boolean;
  /** Called once the card belongs to the user. */
  onResolved: () => void;
  onClose: () => void;
}

/** Asks the user whether they want to become the card's owner. */
export function TakeOverPrimaryDialog(props: TakeOverPrimaryDialogProps) {
  const { slug, cardId, existingName, isStartedElsewhere, onResolved, onClose } = props;
  const me = rpc.teamwork.getMe.useQuery(undefined, { staleTime: FRESH_MS }).data;
  const change = useAction(rpc.board.setPrimaryAssignee, {
    onDone: () => {
      void refreshCards();
      onResolved();
    },
    // The dialog stays open, so that the user can try again.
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
        {isStartedElsewhere && "This card was started on another computer. "}
        {`Taking over reassigns the primary to ${me?.name ?? "you"}. Time tracking from this point forward will attribute to the new primary.`}
      </p>
    </Modal>
  );
}
