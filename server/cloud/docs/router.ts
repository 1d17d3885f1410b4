/*
 * Answers whether this server has a team cloud to use and which libraries that cloud lists. The
 * cloud is worked out from the context's configuration in each query, not kept between queries.
 */
import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

interface Libraries {
  enabled: boolean;
  libraries: unknown[];
}

/** Returns the libraries whose documentation the team cloud has read. */
async function listLibraries({ config }: Pick<AgentsContext, "config">): Promise<Libraries> {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) return { enabled: false, libraries: [] };
  const { libraries } = await askCloud(cloud, "/api/docs/libraries", anObject());
  // If the answer's `libraries` isn't an array, the list is empty, but `enabled` stays true.
  return { enabled: true, libraries: Array.isArray(libraries) ? libraries : [] };
}

export const docsRouter = router({
  listLibraries: procedure.query(({ ctx }) => listLibraries(ctx)),
});
