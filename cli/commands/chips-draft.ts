/*
 * Saves the chip packages with the given ids as drafts, using the local packages folder as the
 * source. Without `apply`, that choice is passed on as false.
 */
import type { AppConfig } from "../../common/records/config.js";
import { getCapabilityClient } from "../../server/cowork/chips/registry/clients.js";
import { explainDraftFailure, runChipsDraft } from "../../server/cowork/chips/seed/save-packages.js";
import { getChipPackagesDir } from "../../server/store/paths.js";
import { fail, oneLine, print } from "../output.js";

export async function saveChipDrafts(
  config: AppConfig,
  ids: readonly string[],
  { apply = false }: { apply?: boolean },
): Promise<void> {
  const client = getCapabilityClient(config);
  if (!client)
    return fail(
      "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury before saving drafts.",
    );
  const log = (line: string) => print(oneLine(line));
  try {
    const { ok } = await runChipsDraft({ client, root: getChipPackagesDir(), ids, apply, log });
    // No message is added here, so the logged lines must explain the problem. The exit code alone
    // tells scripts.
    if (!ok) process.exitCode = 1;
  } catch (error) {
    fail(explainDraftFailure(error));
  }
}
