import { useState } from "react";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import type { PublishedDesign } from "../../shell/publish/publish-design.js";
import { usePublishDialog } from "../../shell/publish/use-publish-dialog.js";

/** Publishes the design of a card from its preview. */
export function useDesignPublish(card: { slug: string; cardId: string }) {
  const [failure, setFailure] = useState("");
  const publish = usePublishDialog(card, {
    onBegin: () => setFailure(""),
    onPublished(published) {
      void refreshCowork();
      tellWhatIsMissing(published);
    },
    onFailed: setFailure,
  });
  return { ...publish, failure };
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
