import { skipToken } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { CHANNELS, type PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";

/**
 * Returns the presentation as it was last built, with the images and films that the plan has got since, and the action
 * that builds it again.
 */
export function useDeck(itemId: string, isWanted: boolean, plan: PlanOutput) {
  const { presentationHtml } = pageCache.coworker;
  const stored = rpc.coworker.presentationHtml.useQuery(isWanted ? { itemId } : skipToken, { staleTime: 0 });
  const show = async ({ html }: { html: string }) => {
    // Cancel a request that is still running, because it may return the previous page.
    await presentationHtml.cancel({ itemId });
    presentationHtml.setData({ itemId }, { html });
  };
  const build = useAction(rpc.coworker.buildPresentation, {
    onDone: async (built) => {
      await show(built);
      const { former: presentation } = built;
      if (!presentation) return;
      const undo = async () => {
        try {
          await show(await server.coworker.restorePresentation.mutate({ itemId, presentation }));
        } catch (error) {
          showToast(errorSentence(error), "error");
        }
      };
      showToast("The presentation has a new design.", "success", {
        sticky: true,
        actions: [{ label: "Undo", run: () => void undo() }],
      });
    },
  });
  const media = mediaOf(plan);
  const shown = useRef(media);
  useEffect(() => {
    if (shown.current === media) return;
    shown.current = media;
    void presentationHtml.invalidate({ itemId });
  }, [itemId, media, presentationHtml]);
  return { html: stored.data?.html ?? null, build };
}

/** Returns a text that changes whenever an image, a film or the button on a slide changes. */
export function mediaOf({
  heroImageUrl,
  heroVideoUrl,
  closeVideoUrl,
  channels,
  buttonUrl,
}: PlanOutput): string {
  const pictures = CHANNELS.map((channel) => channels[channel]?.imageUrl);
  return JSON.stringify([heroImageUrl, heroVideoUrl, closeVideoUrl, pictures, buttonUrl]);
}
