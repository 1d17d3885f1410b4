import { skipToken } from "@tanstack/react-query";
import { useRef, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { withoutScheme } from "./deploy-status.js";
import type { StudioExport } from "./protocol.js";
import type { Editor } from "./use-editor.js";

export interface PublishedDesign {
  designId: string;
  url: string;
  version: number;
}

interface Shown {
  exported: StudioExport | null;
  /** The export after publishing. Only a published export can be deployed. */
  published: PublishedDesign | null;
}

const NOTHING: Shown = { exported: null, published: null };

const failureName = (designId: string) => `publish design ${designId}`;

/**
 * Returns the newest export and its published version. Publishing takes minutes, so its result is only shown if it
 * belongs to the current export.
 */
export function useStudioExport(
  { design, post }: Pick<Editor, "design" | "post">,
  setFailure: (sentence: string | null) => void,
) {
  const isOnPage = useIsShown();
  const cache = rpc.useUtils();
  const [shown, setShown] = useState(NOTHING);
  const latest = useRef(shown);
  const change = (next: Shown) => {
    latest.current = next;
    setShown(next);
  };
  const [isDismissed, setDismissed] = useState(false);
  const earlier = useEarlierPublish(isDismissed ? null : design);

  /**
   * Shows the result of publishing. `dir` is the folder of the published export. It is missing if the design itself was
   * published, because the bar must not show that address as the export's.
   */
  const onPublished = (published: PublishedDesign, dir?: string) => {
    const { designId, url, version } = published;
    withdrawToast(failureName(designId));
    const { exported } = latest.current;
    if (isOnPage()) {
      setFailure(null);
      post("host:published", { designId, url, version });
    }
    if (isOnPage() && exported && exported.dir === dir) change({ exported, published });
    else showToast(`Published ${designId} v${version}: ${withoutScheme(url)}`, "success");
  };
  const onFailed = (error: unknown, { designId }: { designId: string }) => {
    if (isOnPage()) setFailure(errorSentence(error));
    else showToast(errorSentence(error), "error", { sticky: true, key: failureName(designId) });
  };

  const publish = useAction(rpc.studio.publishExport, {
    trpc: longCall,
    onDone({ url, version, siteAlert }, { designId, dir }) {
      void cache.studio.latestPublish.invalidate({ designId });
      onPublished({ designId, url, version }, dir);
      if (siteAlert) showToast(siteAlert, "warn", { sticky: true });
    },
    onFailed,
  });
  const republish = useAction(rpc.studio.republishDesign, {
    trpc: longCall,
    onDone({ url, version, siteAlert }, { designId }) {
      // Read the review again, because comments belong to a version, and the card now has a new one.
      void cache.studio.reviewIdentity.invalidate({ designId });
      void refreshCards();
      onPublished({ designId, url, version });
      if (siteAlert) showToast(siteAlert, "warn", { sticky: true });
    },
    onFailed,
  });
  return {
    ...(shown.exported ? shown : (earlier ?? NOTHING)),
    isPublishing: publish.isBusy,
    take: (exported: StudioExport) => change({ ...NOTHING, exported }),
    dismiss: () => {
      change(NOTHING);
      setDismissed(true);
    },
    /** Hides the published export of another design. It is shown again when that design is opened. */
    follow: (designId: string) => {
      setDismissed(false);
      const { exported, published } = latest.current;
      if (published && exported?.designId !== designId) change(NOTHING);
    },
    publish: ({ designId, dir }: StudioExport) => publish.run({ designId, dir }),
    republish: (designId: string) => republish.run({ designId }),
  };
}

/**
 * Returns what was published of the design before, also in another window, so that the user can continue with deploying
 * it. Null if there is nothing.
 */
function useEarlierPublish(designId: string | null): Shown | null {
  const { data } = rpc.studio.latestPublish.useQuery(designId === null ? skipToken : { designId });
  return designId !== null && data ? { exported: null, published: { designId, ...data } } : null;
}
