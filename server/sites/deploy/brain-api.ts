import type { AppConfig } from "../../../common/records/config.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { AnswerShape } from "../../store/cloud/answer-shapes.js";
import { askCloud, type CloudRequest } from "../../store/cloud/ask-cloud.js";
import { CloudError, orElse } from "../../store/cloud/cloud-error.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

/** The cloud that has the runs, as this machine or somebody else reaches it. */
export type BrainOf = (config: Pick<AppConfig, "cloud">) => CloudAccess;

/**
 * Always the machine's own team cloud: the list of sites comes from there, and in the cloud of a client that the user has
 * switched to, a site's id means nothing or another site.
 */
export const ownBrain: BrainOf = (config) => {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) throw new RpcError("INTERNAL_SERVER_ERROR", "Not connected to an organization brain.");
  return cloud;
};

export const TELL_BRAIN_REFUSAL = orElse((status) => `The brain answered ${status}.`);

export async function askBrain<T>(
  brain: CloudAccess,
  path: string,
  answer: AnswerShape<T>,
  request: CloudRequest = {},
): Promise<T> {
  try {
    return await askCloud(brain, path, answer, { ...request, tell: TELL_BRAIN_REFUSAL });
  } catch (error) {
    if (!(error instanceof CloudError) || error.trouble !== "silent") throw error;
    const { mayHaveHappened } = error;
    throw new CloudError("silent", "Could not reach the organization brain.", { mayHaveHappened });
  }
}
