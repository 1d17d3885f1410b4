import type { AppConfig } from "../../../common/records/config.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { AnswerShape } from "../../store/cloud/answer-shapes.js";
import { askCloud, type CloudRequest } from "../../store/cloud/ask-cloud.js";
import { CloudError, reasonOr } from "../../store/cloud/cloud-error.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

/** Returns how to reach the team cloud that keeps the runs. Tests pass their own function to act as a colleague. */
export type BrainOf = (config: Pick<AppConfig, "cloud">) => CloudAccess;

/**
 * Always returns this machine's own team cloud, because the list of sites comes from there. In the cloud of a client
 * that the user has switched to, the same id may belong to another site.
 */
export const ownBrain: BrainOf = (config) => {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) throw new RpcError("INTERNAL_SERVER_ERROR", "Not connected to an organization brain.");
  return cloud;
};

export const DESCRIBE_BRAIN_REFUSAL = reasonOr((status) => `The brain answered ${status}.`);

export async function askBrain<T>(
  brain: CloudAccess,
  path: string,
  answer: AnswerShape<T>,
  request: CloudRequest = {},
): Promise<T> {
  try {
    return await askCloud(brain, path, answer, { ...request, explain: DESCRIBE_BRAIN_REFUSAL });
  } catch (error) {
    if (!(error instanceof CloudError) || error.trouble !== "silent") throw error;
    const { mayHaveHappened } = error;
    throw new CloudError("silent", "Could not reach the organization brain.", { mayHaveHappened });
  }
}
