import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { type FeatureGate, useFeatureGate } from "../../shell/feature-gate.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/*
 * Scenes and kits take minutes and cost money, so they continue after the builder is closed. While one is being made,
 * its item says so, and every window shows it.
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

/**
 * Has a scene or kit made. The server adds it to the item, so every builder shows it, even one that was opened in the
 * meantime.
 */
function make(name: string, readyText: string, ask: () => Promise<unknown>): Promise<unknown> {
  return runOnceAtATime(name, async () => {
    try {
      await ask();
      showToast(readyText, "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    // Load the item again, even after an error, otherwise the page would still show that the scene or kit is being
    // made.
    await refreshCowork();
  });
}

/** Whether images can be made, by the organization's studio or one that is configured on this machine. */
export function useStudioGate(): FeatureGate {
  const gate = useFeatureGate("fennick");
  const { studioBaseUrl, studioToken } = rpc.config.get.useQuery().data ?? {};
  return studioBaseUrl?.trim() && studioToken ? { on: true, loading: false } : gate;
}

/** Whether images and films can be made. They are stored with the published pages, so this needs that service too. */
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
