/*
 * Translates a card and the state of its publishing into the props of the preview dialog, which
 * does the asking. The card supplies the defaults and the published version, and publish supplies
 * the progress, the repository's refusal and the handlers.
 */
import { cardDesign } from "../../../common/designs/card-design.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { PublishPreviewDialog } from "./publish-preview-dialog.js";
import type { PublishDialogState } from "./use-publish-dialog.js";

interface CardPublishDialogProps {
  card: NonNullable<RpcOutputs["board"]["getCard"]>;
  publish: PublishDialogState;
  /** Used if the design has no title. */
  title?: string;
}

/** Asks how to publish a card's design, once the user wants to do that. */
export function CardPublishDialog({ card, publish, title = "" }: CardPublishDialogProps) {
  // Unmounts the dialog while it is closed, so state that lives only in the dialog's components
  // starts afresh at the next opening.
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
