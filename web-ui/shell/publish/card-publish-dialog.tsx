import { cardDesign } from "../../../common/designs/card-design.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { PublishPreviewDialog } from "./publish-preview-dialog.js";
import type { PublishDialogState } from "./use-publish-dialog.js";

interface CardPublishDialogProps {
  card: NonNullable<RpcOutputs["board"]["getCard"]>;
  publish: PublishDialogState;
  /** For a card without one. */
  title?: string;
}

/** Asks how a card's design is to be published, once somebody wants that. */
export function CardPublishDialog({ card, publish, title = "" }: CardPublishDialogProps) {
  return (
    publish.isDialogOpen && (
      <PublishPreviewDialog
        cardId={card.id}
        showClientFields
        hasMainSource={!card.dnaOutputSlug}
        defaultTitle={cardDesign(card).title || title}
        currentVersion={card.previewVersion}
        publishedClientSlug={card.previewClientSlug || card.dnaSyncClientSlug}
        isPending={publish.isPublishing}
        repoBlockedReason={publish.gate.repoBlocked}
        canOverride={publish.gate.repoBlockedCanOverride}
        isSiteLive={publish.gate.isSiteLive}
        onConfirm={publish.publish}
        onCancel={publish.closeDialog}
      />
    )
  );
}
