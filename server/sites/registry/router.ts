import { z } from "zod";
import { SITE_STATUSES, type SiteChanges } from "../../../common/records/deployed-site.js";
import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireCloudConnection } from "../../store/cloud/cloud-api.js";
import { deployedSites } from "./deployed-sites.js";

const { procedure } = createProcedureKit<AgentsContext>();

const word = z.string().trim().min(1);
const address = z.string().trim().pipe(z.url());

/** Part of the router of the design repository. */
export const registryProcedures = {
  updateSite: procedure
    .input(
      z.object({
        id: word,
        status: z.enum(SITE_STATUSES).optional(),
        liveUrl: z.union([z.string().trim().pipe(z.literal("")), address]).optional(),
        repo: z.string().trim().optional(),
        repoPath: z.string().trim().optional(),
        lastDeployedAt: z.iso.datetime({ offset: true }).optional(),
      }),
    )
    .mutation(({ ctx, input: { id, ...changes } }) => updateSite(ctx, id, changes)),
  registerOwnRepoSite: procedure
    .input(z.object({ repo: word, repoPath: word.default(".") }))
    .mutation(
      async (): Promise<{ action: "created" | "updated"; id: string; name: string; status: string }> => {
        throw new Error("not there yet");
      },
    ),
  registerSite: procedure
    .input(
      z.object({
        client: word,
        title: word,
        design: word,
        repoPath: word.optional(),
        repo: word.optional(),
        liveUrl: address.optional(),
        deployRun: word.optional(),
      }),
    )
    .mutation(async (): Promise<{ id: string; committed: boolean; repo: string; repoPath: string }> => {
      throw new Error("not there yet");
    }),
};

async function updateSite(ctx: AgentsContext, id: string, changes: SiteChanges): Promise<{ ok: true }> {
  if (Object.values(changes).every((value) => value === undefined))
    throw new RpcError("BAD_REQUEST", "That update changes nothing.");
  await deployedSites(requireCloudConnection(ctx)).update(id, changes);
  return { ok: true };
}
