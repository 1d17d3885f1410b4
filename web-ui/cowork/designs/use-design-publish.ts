import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { type PublishedDesign, publishDesign, publishName } from "../../shell/publish/publish-design.js";
import type { PublishRequest } from "../../shell/publish/publish-request.js";
import { useRepoBlockedGate } from "../../shell/publish/use-repo-blocked-gate.js";
import { offerFolderTrust } from "../../shell/refusal.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/** Publishes the design of a card from its preview. It goes on when the preview is closed, and a toast tells then. */
export function useDesignPublish(card: { slug: string; cardId: string }) {
  const [isDialogOpen, setDialogOpen] = useState(false);
  const [failure, setFailure] = useState("");
  const gate = useRepoBlockedGate();
  const isShown = useIsShown();
  const name = publishName(card.cardId);

  const publish = async (request: PublishRequest) => {
    setFailure("");
    try {
      const published = await publishDesign(card, request);
      gate.onPublishSuccess();
      setDialogOpen(false);
      void refreshCowork();
      if (!isShown()) showToast(`Published: ${published.url}`, "success");
      tellWhatIsMissing(published);
    } catch (error) {
      offerFolderTrust(error);
      const sentence = errorSentence(error, "Publish failed");
      if (!isShown()) showToast(`Publish failed: ${sentence}`, "error", { sticky: true });
      else if (!gate.onPublishError(error)) setFailure(sentence);
      if (!gate.shouldKeepDialogOpen(error)) setDialogOpen(false);
    }
  };
  return {
    failure,
    gate,
    isDialogOpen,
    isPublishing: useIsUnderWay(name),
    openDialog: () => setDialogOpen(true),
    closeDialog: () => {
      setDialogOpen(false);
      gate.onDialogDismiss();
    },
    publish: (request: PublishRequest) => void onceAtATime(name, () => publish(request)),
  };
}

/** The design is live by now, whatever else did not come true. */
function tellWhatIsMissing({ dnaSyncAlert, siteAlert, showcaseError }: PublishedDesign): void {
  if (dnaSyncAlert)
    showToast(
      `Published, but not synced to the DNA repo. ${dnaSyncAlert.title}. ${dnaSyncAlert.hint}`,
      "warn",
    );
  if (siteAlert) showToast(siteAlert, "warn");
  if (showcaseError) showToast(`Main publish OK, showcase sync failed. ${showcaseError}`, "warn");
}
