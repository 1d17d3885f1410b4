import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { PlanOutput } from "../../../common/cowork/plans/marketing-plan.js";
import type { PresentationChoices } from "../../../common/cowork/plans/presentation.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { builderTexts } from "./builder-texts.js";
import { mediaOf } from "./use-deck.js";

type PublishChoice = Pick<RpcInputs["coworker"]["publishPortal"], "formerClient" | "hasNewAddress">;

/**
 * Returns the client's page, and the functions that build and publish it. Once built, the page is built again whenever
 * the item changes, for example when it gets advertisements.
 */
export function usePortal(itemId: string, plan: PlanOutput) {
  const [html, show] = useState<string | null>(null);
  const [isBuilding, setBuilding] = useState(false);
  const last = useRef<{ choices: PresentationChoices }>(null);

  const build = async (choices: PresentationChoices): Promise<string | null> => {
    const mine = { choices };
    last.current = mine;
    setBuilding(true);
    const built = await newestPage(itemId, choices);
    // Ignore this page if another build has started since, because that one shows its own.
    if (last.current === mine) {
      setBuilding(false);
      if (built !== null) show(built);
    }
    return built;
  };

  const buildAgain = useEffectEvent((_contents: string) => {
    if (html !== null && last.current) void build(last.current.choices);
  });
  const contents = JSON.stringify([mediaOf(plan), plan.landingUrl, plan.radioScript, plan.creativeAssets]);
  useEffect(() => buildAgain(contents), [contents]);

  const publishing = `publish portal ${itemId}`;
  const publish = (choice: PublishChoice) =>
    runOnceAtATime(publishing, async () => {
      const newest = last.current && (await build(last.current.choices));
      if (!newest) return;
      try {
        const page = { itemId, html: newest, ...choice };
        const { url } = await server.coworker.publishPortal.mutate(page, longCall);
        showToast(`Published: ${url}`, "success");
      } catch (error) {
        showToast(errorSentence(error), "error");
      }
      await refreshCowork();
    });
  return { html, isBuilding, build, isPublishing: useIsUnderWay(publishing), publish };
}

/**
 * Stores the texts that the user typed last, and then builds the page, because the server only uses stored texts. If it
 * fails, tells the user and returns null.
 */
async function newestPage(itemId: string, choices: PresentationChoices): Promise<string | null> {
  const { landing, button, radio } = builderTexts(itemId);
  try {
    await Promise.all([landing.store(), button.store(), radio.store()]);
    return (await server.coworker.buildPortal.mutate({ itemId, choices })).html;
  } catch (error) {
    showToast(errorSentence(error), "error");
    return null;
  }
}
