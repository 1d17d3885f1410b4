import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import { askInDialog } from "../page-dialogs.js";
import { CardPublishDialog } from "./card-publish-dialog.js";
import { publishName } from "./publish-design.js";
import { tellWhatIsMissing } from "./tell-published.js";
import { usePublishDialog } from "./use-publish-dialog.js";

interface CardPlace {
  slug: string;
  cardId: string;
}

/** Publishes a card's design from whatever screen. What came of it is told in notices. */
export function publishCard(card: CardPlace): Promise<void> {
  return askInDialog((close) => <PublishCard card={card} onClose={close} />);
}

function PublishCard({ card: place, onClose }: { card: CardPlace; onClose: () => void }) {
  const card = rpc.board.getCard.useQuery(place).data;
  const about = aboutCard(place.slug, place.cardId);
  const publish = usePublishDialog(place, {
    onBegin: () => undefined,
    onPublished(published) {
      showToast(`Published: ${published.url}`, "success", about);
      tellWhatIsMissing(published);
      onClose();
    },
    onFailed: (sentence) =>
      showToast(`Publish failed: ${sentence}`, "error", {
        sticky: true,
        key: publishName(place.cardId),
        ...about,
      }),
  });
  const closeDialog = () => {
    publish.closeDialog();
    onClose();
  };
  return card && <CardPublishDialog card={card} publish={{ ...publish, isDialogOpen: true, closeDialog }} />;
}
