/*
 * Publishes the catalogs of installed skills to the capability registry, or shows what would be
 * published. It checks the configuration, the family and the connection before it stages anything.
 * The staged catalogs are then narrowed to the wanted family and seeded in one call, and the
 * staged material is disposed of at the end.
 */
import { DOCUMENT_FAMILIES } from "../../common/cowork/chip-package.js";
import type { AppConfig } from "../../common/records/config.js";
import { getCapabilityClient } from "../../server/cowork/chips/registry/clients.js";
import { stageProposals, stageVendoredMarketingPlan } from "../../server/cowork/chips/seed/collect-skills.js";
import {
  explainRegistryFailure,
  type SeedReport,
  seedCapabilities,
} from "../../server/cowork/chips/seed/seed-capabilities.js";
import { fail, print } from "../output.js";

export async function seedRegistry(
  config: AppConfig,
  { apply = false, family }: { apply?: boolean; family?: string },
): Promise<void> {
  const client = getCapabilityClient(config);
  if (!client)
    return fail(
      "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury before seeding.",
    );
  if (family !== undefined && !DOCUMENT_FAMILIES.some((name) => name === family)) {
    return fail(`Unknown family "${family}". Expected one of: ${DOCUMENT_FAMILIES.join(", ")}.`);
  }
  try {
    // The answer isn't used. The request shows early whether the registry can be reached, before
    // the work of staging.
    await client.list("marketing");
  } catch (error) {
    return fail(explainRegistryFailure(error));
  }
  // Kept in a list so that the `finally` block can dispose of this one even if staging the
  // proposals throws.
  const staged = [await stageVendoredMarketingPlan()];
  try {
    staged.push(await stageProposals());
    const catalogs = staged
      .map(({ catalog }) => catalog)
      .filter((catalog) => !family || catalog.family === family);
    report(await seedCapabilities({ apply, client, catalogs }), apply);
  } catch (error) {
    fail(explainRegistryFailure(error));
  } finally {
    await Promise.all(staged.map(({ dispose }) => dispose()));
  }
}

function report({ families, refused, duplicates }: SeedReport, apply: boolean): void {
  for (const { family, captured, published, missing } of families) {
    const rest = missing.length
      ? `, ${missing.length} in the catalog with no installed skill: ${missing.join(", ")}`
      : "";
    print(`${family}: ${captured} captured, ${published} published${rest}`);
  }
  // Refused families and duplicate ids are reported as failures, in a dry run too.
  for (const { family, reason } of refused) fail(`${family}: REFUSED. ${reason}`);
  for (const { id, families: owners } of duplicates) {
    fail(`${id}: DUPLICATE across ${owners.join(", ")}. Refusing to publish the whole batch.`);
  }
  if (!apply) print("(dry run: nothing published. Re-run with --apply.)");
}
