import { z } from "zod";
import { SITE_STATUSES, type SiteChanges } from "../../../common/records/deployed-site.js";
import { typedAddress } from "../../../common/typed-address.js";
import type { AgentsContext } from "../../agents/context.js";
import { beganSchema } from "../../lib/edits/began.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { DnaGitError } from "../repo/dna-git-error.js";
import { dnaRepo } from "../repo/repo-name.js";
import { deployedSites } from "./deployed-sites.js";
import { designRepoPath, repoPathError } from "./path-rules.js";
import { chooseRegistrationRepo, RegistrationFailed, registerDesignSite } from "./register-design-site.js";
import { OwnRepoRegistrationError, registerOwnRepoSite } from "./register-own-repo-site.js";
import { isSameRepo, listedRepo } from "./repo-address.js";

const { procedure } = createProcedureKit<AgentsContext>();

const word = z.string().trim().min(1);

const registration = z.object({
  client: word,
  title: word,
  design: word,
  repoPath: word.optional(),
  repo: z.string().trim().optional(),
  liveUrl: typedAddress.optional(),
  deployRun: word.optional(),
});

/** Procedures for the list of sites. They are part of the router `dnaGit`. */
export const registryProcedures = {
  updateSite: procedure
    .input(
      z.object({
        id: word,
        status: z.enum(SITE_STATUSES).optional(),
        liveUrl: z.union([z.string().trim().pipe(z.literal("")), typedAddress]).optional(),
        repo: z.string().trim().optional(),
        repoPath: z.string().trim().optional(),
        lastDeployedAt: z.iso.datetime({ offset: true }).optional(),
        began: beganSchema,
      }),
    )
    .mutation(({ ctx, input: { id, began, ...changes } }) => updateSite(ctx, id, changes, began)),
  registerOwnRepoSite: procedure
    .input(z.object({ repo: word, repoPath: word.default(".") }))
    .mutation(({ ctx, input }) => registerOwn(ctx, input)),
  registerSite: procedure.input(registration).mutation(({ ctx, input }) => registerShared(ctx, input)),
};

async function updateSite(
  ctx: AgentsContext,
  id: string,
  changes: SiteChanges,
  began: object | undefined,
): Promise<{ ok: true }> {
  if (Object.values(changes).every((value) => value === undefined))
    throw new RpcError("BAD_REQUEST", "That update changes nothing.");
  const refusal = changes.repoPath && repoPathError(changes.repoPath);
  if (refusal) throw new RpcError("BAD_REQUEST", refusal);
  const repo = changes.repo && listedRepo(changes.repo);
  const sites = deployedSites(requireCloud(ctx));
  const wanted = { ...changes, ...(repo && { repo }) };
  if (began) {
    const site = (await sites.list()).find((one) => one.id === id);
    // Merge these two fields as one, because a path only makes sense together with its repository.
    if (site) await mergeEdits(site, wanted, began, { together: ["repo", "repoPath"] });
  }
  await sites.update(id, wanted);
  return { ok: true };
}

async function registerOwn(ctx: AgentsContext, location: { repo: string; repoPath: string }) {
  const sites = deployedSites(requireCloud(ctx));
  try {
    const { action, id, row } = await registerOwnRepoSite(location, sites, dnaRepo() ?? null);
    return { action, id, ...row };
  } catch (error) {
    if (error instanceof OwnRepoRegistrationError) throw new RpcError("PRECONDITION_FAILED", error.message);
    throw error;
  }
}

async function registerShared(
  ctx: AgentsContext,
  { client, title, design, liveUrl, deployRun, ...input }: z.infer<typeof registration>,
): Promise<{ id: string; committed: boolean; repo: string; repoPath: string }> {
  const sites = deployedSites(requireCloud(ctx));
  const ofOrganization = dnaRepo();
  const choice = chooseRegistrationRepo({ fileRepo: input.repo, organizationRepo: ofOrganization });
  if ("error" in choice) throw new RpcError("PRECONDITION_FAILED", choice.error);
  const { repo } = choice;
  if (!ofOrganization || !isSameRepo(repo, ofOrganization)) {
    const sentence = `${repo} is not this organization's DNA repo, so it is a site in its own repo. Register it as an own-repo site instead; its dna.json is read from the repo.`;
    throw new RpcError("PRECONDITION_FAILED", sentence);
  }
  const deploy = { ...(liveUrl && { liveUrl }), ...(deployRun && { run: deployRun }) };
  try {
    const repoPath = input.repoPath ?? designRepoPath(client, design);
    const fields = { client, title, design, repo, updatedAt: new Date().toISOString(), deploy };
    return { ...(await registerDesignSite({ ...fields, repoPath }, sites)), repo, repoPath };
  } catch (error) {
    if (error instanceof RegistrationFailed || error instanceof DnaGitError)
      throw new RpcError("INTERNAL_SERVER_ERROR", error.message);
    throw error;
  }
}
