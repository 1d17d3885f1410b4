import { useState } from "react";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { pageCache } from "../../shell/page-cache.js";
import { reportPublishProblems } from "../../shell/publish/report-publish-problems.js";
import { usePublishDialog } from "../../shell/publish/use-publish-dialog.js";

/** Returns the state of the dialog that publishes a card's design, and why the last attempt failed. */
export function useDesignPublish(card: { slug: string; cardId: string }) {
  const [failure, setFailure] = useState("");
  const publish = usePublishDialog(card, {
    onBegin: () => setFailure(""),
    onPublished(published) {
      void refreshCowork();
      void pageCache.board.differsFromPublished.invalidate(card);
      reportPublishProblems(published);
    },
    onFailed: setFailure,
  });
  return { ...publish, failure };
}
