import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { TellRefusal } from "../../store/cloud/cloud-error.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";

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
    const tell: TellRefusal = (status) => `Cloud returned HTTP ${status}`;
    const { libraries } = await askCloud(cloud, "/api/docs/libraries", anObject(), { tell });
    return { enabled: true, error: null, libraries: Array.isArray(libraries) ? libraries : [] };
  } catch (error) {
    return { enabled: true, error: errorMessage(error), libraries: [] };
  }
}

export const docsRouter = router({
  listLibraries: procedure.query(({ ctx }) => listLibraries(ctx)),
});
