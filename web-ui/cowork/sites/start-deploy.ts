import type { Draft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcInputs, type RpcOutputs, server } from "../../kit/rpc.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { designName } from "../../shell/publish/newest-designs.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { startWork } from "../start-work.js";

export type DeployMode = RpcInputs["coworker"]["runWpDeploy"]["mode"];
export type Design = RpcOutputs["board"]["listDnas"][number];

export interface DeployChoice {
  /** The design's address, which also identifies its version. Empty until the user chooses one, like `wpSiteId`. */
  dnaUrl: string;
  wpSiteId: string;
  mode: DeployMode;
}

export const START_DEPLOY = "wordpress deploy";

/** Returns the choices of a deploy that failed to start. */
export function choiceOfItem(item: CoworkItem | undefined): DeployChoice {
  const { dnaUrl = "", wpSiteId = "", mode } = item?.kind === "wordpress-deploy" ? item.input : {};
  return { dnaUrl, wpSiteId, mode: mode === "update" ? "update" : "deploy" };
}

/** Returns whether an agent has started. If not, the form keeps its choices for another try. */
export async function startDeploy(
  design: Design,
  draft: Draft<DeployChoice>,
  reportFailure: (sentence: string) => void,
): Promise<boolean> {
  const isStarted = await runOnceAtATime(START_DEPLOY, () => {
    const { wpSiteId, mode } = draft.value;
    const { slug: dnaSlug, url: dnaUrl } = design;
    const request = { dnaSlug, dnaName: designName(design), dnaUrl, wpSiteId, mode };
    return startWork({
      form: draft,
      async begin() {
        const { cardId, error } = await server.coworker.runWpDeploy.mutate(request, longCall);
        if (!cardId) throw new Error(error || "Couldn't start the deploy");
      },
      startedText: "WordPress deploy started. Open it in Recent Work to watch.",
      failureText: "Couldn't start the deploy",
      reportFailure,
    });
  });
  return isStarted ?? false;
}
