/*
 * Loads a card, shows its publish dialog at once and turns the outcome into toasts. Success closes
 * everything through onClose, while a failure leaves the dialog open for another attempt.
 */
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import { CardPublishDialog } from "./card-publish-dialog.js";
import { publishName } from "./publish-design.js";
import { reportPublishProblems } from "./report-publish-problems.js";
import { usePublishDialog } from "./use-publish-dialog.js";

export interface CardPublisherProps {
  card: { slug: string; cardId: string };
  onClose: () => void;
}

/** Publishes a card's design while another screen is open. Reports the result in notices. */
export function CardPublisher({ card: cardRef, onClose }: CardPublisherProps) {
  const card = rpc.board.getCard.useQuery(cardRef).data;
  const about = aboutCard(cardRef.slug, cardRef.cardId);
  const publish = usePublishDialog(cardRef, {
    onBegin: () => undefined,
    onPublished(published) {
      showToast(`Published: ${published.url}`, "success", about);
      reportPublishProblems(published);
      onClose();
    },
    onFailed: (sentence) =>
      showToast(`Publish failed: ${sentence}`, "error", {
        sticky: true,
        key: publishName(cardRef.cardId),
        ...about,
      }),
  });
  // Both calls are needed: the first updates the hook's own state, the second tells the caller to
  // remove this component.
  const closeDialog = () => {
    publish.closeDialog();
    onClose();
  };
  // Shows nothing until the card is loaded. The spread comes first so that the fixed open flag and
  // the extended closeDialog replace the hook's own.
  return card && <CardPublishDialog card={card} publish={{ ...publish, isDialogOpen: true, closeDialog }} />;
}
