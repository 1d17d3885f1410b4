/*
 * Gathers the installed skills of each catalog and sends them to the registry family by family.
 * All catalogs are read before anything is sent, so that ids can be compared across families
 * first. A family with nothing to capture ends up in `refused`, while the others carry on. Errors
 * from `publish` reach the caller, and `explainRegistryFailure` can turn such an error into a
 * sentence for the user.
 */
import { errorMessage } from "../../../lib/log.js";
import { isRefusal, isTokenRefusal } from "../../../store/cloud/cloud-error.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { collectSeedSkills, EmptySkillsDirError, type SeedCatalog } from "./collect-skills.js";

export interface SeedReport {
  /**
   * `published` is the count that `publish` returned, so it is 0 in a run without `apply`, even if
   * `captured` is not.
   */
  families: { family: string; captured: number; missing: string[]; published: number }[];
  refused: { family: string; reason: string }[];
  /** Ids that appear more than once. If there are any, nothing is published. */
  duplicates: { id: string; families: string[] }[];
}

/** Publishes the skills of this machine to a new registry. Without `apply`, only reports what would be published. */
export async function seedCapabilities({
  apply,
  client,
  catalogs,
}: {
  apply: boolean;
  client: Pick<CapabilityClient, "publish">;
  catalogs: readonly SeedCatalog[];
}): Promise<SeedReport> {
  const refused: SeedReport["refused"] = [];
  const found: ({ family: string } & Awaited<ReturnType<typeof collectSeedSkills>>)[] = [];
  for (const catalog of catalogs) {
    try {
      found.push({ family: catalog.family, ...(await collectSeedSkills(catalog)) });
    } catch (error) {
      // Any other error ends the run here, before the first `publish`.
      if (!(error instanceof EmptySkillsDirError)) throw error;
      refused.push({ family: catalog.family, reason: error.message });
    }
  }
  // Ids are also compared within one family, so a family can be listed twice for the same id.
  const duplicates = duplicatesIn(
    found.flatMap(({ family, captured }) => captured.map(({ record }) => ({ family, id: record.id }))),
  );
  const families: SeedReport["families"] = [];
  for (const { family, captured, missing } of found) {
    // A duplicate in one family holds back all families, not just the ones that share the id.
    const isSent = apply && duplicates.length === 0 && captured.length > 0;
    const published = isSent ? await client.publish(captured) : 0;
    families.push({ family, captured: captured.length, missing, published });
  }
  return { families, refused, duplicates };
}

function duplicatesIn(rows: readonly { id: string; family: string }[]): SeedReport["duplicates"] {
  const families = new Map<string, string[]>();
  for (const { id, family } of rows) families.set(id, [...(families.get(id) ?? []), family]);
  return [...families].flatMap(([id, names]) => (names.length > 1 ? [{ id, families: names }] : []));
}

/** Explains to the user why a request to the registry failed. */
export function explainRegistryFailure(error: unknown): string {
  if (isRefusal(error, 404)) {
    return "The capability registry endpoint was not found at the configured Workers URL. The Worker is most likely deployed without it. Deploy the cloud Worker, then retry.";
  }
  // This must come before the check for 403 below, because a rejected token can also arrive as a
  // 403.
  if (isTokenRefusal(error))
    return "The configured cloud API token was rejected. Check it in Settings → Connections → Voxbury.";
  if (isRefusal(error, 403)) {
    return "Publishing to the capability registry requires an admin token. Reading is open to any team member, but publishing is not.";
  }
  return `Could not reach the capability registry: ${errorMessage(error)}`;
}
