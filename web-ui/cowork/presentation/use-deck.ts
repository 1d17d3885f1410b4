import { skipToken } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import { CHANNELS, type PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";

/** The presentation as it was last built, with the pictures and scenes that the plan has got since. */
export function useDeck(itemId: string, isWanted: boolean, plan: PlanOutput) {
  const { presentationHtml } = pageCache.coworker;
  const stored = rpc.coworker.presentationHtml.useQuery(isWanted ? { itemId } : skipToken, { staleTime: 0 });
  const build = useAction(rpc.coworker.buildPresentation, {
    onDone: async (built) => {
      // What is on its way may be the page before this one.
      await presentationHtml.cancel({ itemId });
      presentationHtml.setData({ itemId }, built);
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

/** Changes with each picture and scene that a slide shows. */
export function mediaOf({ heroImageUrl, heroVideoUrl, closeVideoUrl, channels }: PlanOutput): string {
  const pictures = CHANNELS.map((channel) => channels[channel]?.imageUrl);
  return JSON.stringify([heroImageUrl, heroVideoUrl, closeVideoUrl, pictures]);
}
