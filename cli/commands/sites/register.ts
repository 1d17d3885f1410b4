/*
 * Registers a site that lives in its own repository, or updates its entry, and prints which of the
 * two happened along with the resulting status.
 */
import {
  OwnRepoRegistrationError,
  registerOwnRepoSite,
} from "../../../server/sites/registry/register-own-repo-site.js";
import { dnaRepo } from "../../../server/sites/repo/repo-name.js";
import { openContext } from "../../open-context.js";
import { fail, oneLine, print } from "../../output.js";
import { loadOrganization, openRegistry, RefusedError } from "./registry.js";

export async function registerSite(repo: string, { path }: { path: string }): Promise<void> {
  try {
    const ctx = await openContext();
    const registry = openRegistry(ctx);
    await loadOrganization(ctx);
    const location = { repo, repoPath: path };
    const { action, id, row } = await registerOwnRepoSite(location, registry, dnaRepo() ?? null).catch(
      refused,
    );
    const what = action === "updated" ? `Updated ${row.name} (${id})` : `Registered ${row.name}`;
    print(oneLine(`${what}, status: ${row.status}.`));
  } catch (error) {
    fail(error);
  }
}

/**
 * Rewords only the refusals of the registry, for example to end in "HTTP 403", and throws other
 * errors on unchanged. It never returns, so the `catch` above adds nothing to the type of the
 * awaited result.
 */
function refused(error: unknown): never {
  if (!(error instanceof RefusedError)) throw error;
  const { method, path, message } = error;
  throw new OwnRepoRegistrationError(`The registry refused ${method} ${path}: ${message}`);
}
