import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { type FeatureGate, useFeatureGate } from "../../shell/feature-gate.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/*
 * Scenes and kits take minutes and cost money. They go on when the builder has closed; the item tells every window
 * that one is being made.
 */

const sceneName = (itemId: string) => `scene ${itemId}`;
const kitName = (itemId: string) => `creative kit ${itemId}`;

export const useIsMakingScene = (itemId: string) => useIsUnderWay(sceneName(itemId));
export const useIsMakingKit = (itemId: string) => useIsUnderWay(kitName(itemId));

type SceneInput = RpcInputs["coworker"]["generatePresentationAsset"];
type KitInput = RpcInputs["coworker"]["generateCreativeKit"];

export function generateScene(input: SceneInput): Promise<unknown> {
  const text = `${input.slot === "hero" ? "Hero" : "Footer"} scene ready`;
  return make(sceneName(input.itemId), text, () =>
    server.coworker.generatePresentationAsset.mutate(input, longCall),
  );
}

export function generateKit(input: KitInput): Promise<unknown> {
  return make(kitName(input.itemId), "Creative kit ready", () =>
    server.coworker.generateCreativeKit.mutate(input, longCall),
  );
}

/** The item brings what was made to whatever shows it, also to a builder that was opened meanwhile. */
function make(name: string, readyText: string, ask: () => Promise<unknown>): Promise<unknown> {
  return onceAtATime(name, async () => {
    try {
      await ask();
      showToast(readyText, "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    // Else the item, as it was last read, would still say that it is being made.
    await refreshCowork();
  });
}

/** Whether pictures can be made: with the organization's studio, or one that is named on this machine. */
export function useStudioGate(): FeatureGate {
  const gate = useFeatureGate("fennick");
  const { studioBaseUrl, studioToken } = rpc.config.get.useQuery().data ?? {};
  return studioBaseUrl?.trim() && studioToken ? { on: true, loading: false } : gate;
}

/** Whether anything can be made: what is made is kept where published pages lie. */
export function useMediaGate(): FeatureGate {
  const reviewLinks = useFeatureGate("reviewLinks");
  const studio = useStudioGate();
  const reason = studio.reason || reviewLinks.reason;
  return {
    on: reviewLinks.on && studio.on,
    loading: reviewLinks.loading || studio.loading,
    ...(reason && { reason }),
  };
}
