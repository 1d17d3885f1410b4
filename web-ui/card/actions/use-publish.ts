import { useState } from "react";
import type { PublishedDesign } from "../../shell/publish/publish-design.js";
import { usePublishDialog } from "../../shell/publish/use-publish-dialog.js";
import type { OpenCard } from "../use-open-card.js";
import { isUnknownRoute } from "./publish-rules.js";

/** The results of the last publishing that the user hasn't closed yet. */
export interface PublishNews {
  error?: string;
  needsRestart?: boolean;
  showcase?: PublishedDesign;
  dnaSyncAlert?: PublishedDesign["dnaSyncAlert"];
  siteAlert?: PublishedDesign["siteAlert"];
}

export type Publishing = ReturnType<typeof usePublish>;

/** Lets the user publish the card's design, and keeps the results until the user closes them. */
export function usePublish({ slug, cardId, edits }: OpenCard) {
  const [news, setNews] = useState<PublishNews>({});
  const publish = usePublishDialog(
    { slug, cardId },
    {
      async onBegin() {
        setNews({});
        await edits.save();
      },
      onPublished(published) {
        const { dnaSyncAlert, siteAlert } = published;
        setNews({ showcase: published, dnaSyncAlert, siteAlert });
      },
      onFailed: (sentence, error) =>
        setNews(isUnknownRoute(error) ? { needsRestart: true } : { error: sentence }),
    },
  );
  return {
    ...publish,
    news,
    dismiss: (part: keyof PublishNews) => setNews({ ...news, [part]: undefined }),
  };
}
