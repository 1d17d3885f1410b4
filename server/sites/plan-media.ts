import type { AppConfig } from "../../common/records/config.js";
import { RpcError } from "../lib/rpc-error.js";

/** What Cowork needs for the pictures, films and pages of a marketing plan. */
export function createPlanMediaServices(_config: AppConfig) {
  const notSetUp = async (): Promise<never> => {
    throw new RpcError("PRECONDITION_FAILED", "Your organization hasn't set this up yet.");
  };
  return {
    resolveStudio: () => ({ error: "Your organization hasn't set this up yet." }),
    publishPlan: notSetUp,
    uploadPlanAsset: notSetUp,
    brainResponseError: notSetUp,
  };
}
