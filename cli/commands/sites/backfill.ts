/*
 * Creates entries in the list of deployed sites from the folder of the design repository, and
 * prints how many were created and skipped.
 */
import { backfillDeployedSites } from "../../../server/sites/registry/seed-sites.js";
import { withDesignRepo } from "../../../server/sites/repo/design-repo.js";
import { openContext } from "../../open-context.js";
import { fail, print } from "../../output.js";
import { explain, loadOrganization, openRegistry, readRegistry } from "./registry.js";

export async function backfillSites({ dryRun = false }: { dryRun?: boolean }): Promise<void> {
  try {
    const ctx = await openContext();
    const registry = openRegistry(ctx);
    // Has to come before `withDesignRepo`, because the organization's settings name the shared
    // repository.
    await loadOrganization(ctx);
    const repoDir = await withDesignRepo(async ({ dir }) => dir);
    const { created, skipped } = await backfillDeployedSites({
      repoDir,
      existing: await readRegistry(registry),
      dryRun,
      // A refusal with status 409 reaches the user as "Failed to create site: HTTP 409"; other
      // errors keep their own message.
      async create({ name, clientSlug, repoPath }) {
        await registry.create({ name, clientSlug, repoPath }).catch(explain("Failed to create site"));
      },
    });
    print(`${dryRun ? "[DRY RUN] " : ""}Created: ${created}, Skipped: ${skipped}`);
  } catch (error) {
    fail(error);
  }
}
