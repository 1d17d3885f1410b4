import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { offerFolderTrust } from "../../shell/refusal.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import {
  type PublishedDesign,
  type PublishRequest,
  publishDesign,
  publishName,
  useRepoBlockedGate,
} from "../publish-places.js";
import type { OpenCard } from "../use-open-card.js";
import { isUnknownRoute } from "./publish-rules.js";

/** What the last publishing left to be read. */
export interface PublishNews {
  error?: string;
  needsRestart?: boolean;
  showcase?: PublishedDesign;
  dnaSyncAlert?: PublishedDesign["dnaSyncAlert"];
  siteAlert?: PublishedDesign["siteAlert"];
}

export type Publishing = ReturnType<typeof usePublish>;

/** Publishes the card's design for others to see. */
export function usePublish({ slug, cardId, edits }: OpenCard) {
  const [isDialogOpen, setDialogOpen] = useState(false);
  const [news, setNews] = useState<PublishNews>({});
  const gate = useRepoBlockedGate();
  const isShown = useIsShown();
  const name = publishName(cardId);

  const takeFailure = (error: unknown) => {
    offerFolderTrust(error);
    const sentence = errorSentence(error, "Publish failed");
    if (!isShown()) showToast(`Publish failed: ${sentence}`, "error", { sticky: true });
    else if (!gate.onPublishError(error)) {
      setNews(isUnknownRoute(error) ? { needsRestart: true } : { error: sentence });
    }
    if (!gate.shouldKeepDialogOpen(error)) setDialogOpen(false);
  };
  const publish = async (request: PublishRequest) => {
    setNews({});
    await edits.save();
    try {
      const published = await publishDesign({ slug, cardId }, request);
      gate.onPublishSuccess();
      setDialogOpen(false);
      const { dnaSyncAlert, siteAlert } = published;
      setNews({ showcase: published, dnaSyncAlert, siteAlert });
      if (!isShown()) showToast(`Published: ${published.url}`, "success");
    } catch (error) {
      takeFailure(error);
    }
  };
  return {
    news,
    gate,
    isDialogOpen,
    isPublishing: useIsUnderWay(name),
    openDialog: () => setDialogOpen(true),
    closeDialog: () => {
      setDialogOpen(false);
      gate.onDialogDismiss();
    },
    publish: (request: PublishRequest) => void onceAtATime(name, () => publish(request)),
    /** Takes away what was read. */
    dismiss: (part: keyof PublishNews) => setNews({ ...news, [part]: undefined }),
  };
}
