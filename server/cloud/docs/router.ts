import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { cloudFetch } from "../../store/cloud/cloud-fetch.js";
import {
  platformCloudConfig,
  usableCloud,
  withoutTrailingSlashes,
} from "../../store/cloud/platform-cloud-config.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

interface Libraries {
  enabled: boolean;
  error: string | null;
  libraries: unknown[];
}

/** The libraries whose documentation the team cloud has read. */
async function listLibraries({ config }: Pick<AgentsContext, "config">): Promise<Libraries> {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return { enabled: false, error: null, libraries: [] };
  try {
    const response = await cloudFetch(
      cloud,
      `${withoutTrailingSlashes(cloud.workersUrl)}/api/docs/libraries`,
    );
    if (!response.ok)
      return { enabled: true, error: `Cloud returned HTTP ${response.status}`, libraries: [] };
    const { libraries }: { libraries?: unknown } = Object(await response.json());
    return { enabled: true, error: null, libraries: Array.isArray(libraries) ? libraries : [] };
  } catch (error) {
    return { enabled: true, error: errorMessage(error) || "Failed to reach the cloud Worker", libraries: [] };
  }
}

export const docsRouter = router({
  listLibraries: procedure.query(({ ctx }) => listLibraries(ctx)),
});
