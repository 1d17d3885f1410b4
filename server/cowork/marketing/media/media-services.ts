import { RpcError } from "../../../lib/rpc-error.js";
import { requireOrgFeature } from "../../../store/cloud/feature-gates.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../../store/context.js";
import type { CoworkContext, PlanMediaServices, StudioJobs } from "../../context.js";

export function requireStudio({ planMedia }: Pick<CoworkContext, "planMedia">): StudioJobs {
  const studio = planMedia.resolveStudio();
  if ("error" in studio) throw new RpcError("PRECONDITION_FAILED", studio.error);
  return studio;
}

/** The services that create pictures and films, and store them where published pages can show them. */
export interface MediaServices {
  cloud: CloudAccess;
  studio: StudioJobs;
  upload: PlanMediaServices["uploadPlanAsset"];
}

export function requireMediaServices(ctx: CoworkContext): MediaServices {
  requireOrgFeature("reviewLinks");
  const cloud = requireCloud(ctx);
  return { cloud, studio: requireStudio(ctx), upload: ctx.planMedia.uploadPlanAsset };
}

/** Returns the time as a short text, so that the files of each run get new names. */
export function timeKey(): string {
  return Date.now().toString(36);
}
