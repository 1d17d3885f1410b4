import { skipToken } from "@tanstack/react-query";
import { useEffect, useRef } from "react";
import type { PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";

/** The presentation as it was last built, with the scenes that the plan has got since. */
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
  const scenes = JSON.stringify([plan.heroVideoUrl, plan.closeVideoUrl]);
  const shown = useRef(scenes);
  useEffect(() => {
    if (shown.current === scenes) return;
    shown.current = scenes;
    void presentationHtml.invalidate({ itemId });
  }, [itemId, scenes, presentationHtml]);
  return { html: stored.data?.html ?? null, build };
}
