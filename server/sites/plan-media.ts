/*
 * Bundles the studio jobs and the publishing calls that a marketing plan needs, bound to one
 * configuration. Studio calls go through a client that `resolveStudio` looks up, while publishing
 * calls receive their cloud access from the caller.
 */
import type { AppConfig } from "../../common/records/config.js";
import type { CloudAccess } from "../store/context.js";
import { awaitAsset, resolveStudioClient, runStudioJob } from "./studio/studio-client.js";

/**
 * Loads the publishing module at the first publish or upload instead of at startup. Later calls
 * get the same module from the cache.
 */
const loadPublishing = () => import("./publish/publish-plan.js");

/** The functions that Cowork uses for the pictures, videos and pages of a marketing plan. */
export function createPlanMediaServices(config: AppConfig) {
  return {
    // Callers must check for `error` first, because the result only has `run`, `create` and
    // `follow` if a client was found.
    resolveStudio() {
      const studio = resolveStudioClient(config);
      if ("error" in studio) return studio;
      return {
        run: (
          cartridgeId: string,
          args: Record<string, unknown>,
          times: { timeoutMs: number; pollMs?: number },
        ) => runStudioJob(studio, cartridgeId, args, times),
        // Returns just the job's id, which `follow` needs together with the same `cartridgeId`.
        create: async (cartridgeId: string, args: Record<string, unknown>) =>
          (await studio.createJob(cartridgeId, args)).jobId,
        follow: (
          job: { jobId: string; cartridgeId: string },
          times: { timeoutMs: number; pollMs?: number },
          report: (status: string) => void,
        ) => awaitAsset(studio, job, times, report),
      };
    },
    async publishPlan(cloud: CloudAccess, slug: string, html: string) {
      return (await loadPublishing()).publishPlan(cloud, slug, html);
    },
    async uploadPlanAsset(
      cloud: CloudAccess,
      name: string,
      bytes: Uint8Array<ArrayBuffer>,
      contentType: string,
    ) {
      return (await loadPublishing()).uploadPlanAsset(cloud, name, bytes, contentType);
    },
  };
}
