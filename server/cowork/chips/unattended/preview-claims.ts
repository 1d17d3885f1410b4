import type { AppConfig } from "../../../../common/records/config.js";
import { isOfEarlierServer } from "../../../lib/fresh.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { readStateFile, updateJsonFile } from "../../../store/json-file.js";
import { getPreviewClaimsPath } from "../../../store/paths.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { getCapabilityClient } from "../registry/clients.js";

/** A preview that this machine has reserved, so that no other machine creates it. */
interface PreviewClaim {
  chipId: string;
  /** The team cloud that granted the claim. */
  workersUrl: string;
  /** ISO time. */
  since: string;
}

const isOf = (client: CapabilityClient, chipId: string) => (claim: PreviewClaim) =>
  claim.chipId === chipId && claim.workersUrl === client.workersUrl;

/** Stores a claim, so that the next server can release it if this one is killed. */
export async function noteClaim(client: CapabilityClient, chipId: string): Promise<void> {
  const claim = { chipId, workersUrl: client.workersUrl, since: new Date().toISOString() };
  await updateJsonFile<PreviewClaim[]>(getPreviewClaimsPath(), (claims) => [...(claims ?? []), claim]);
}

export async function forgetClaim(client: CapabilityClient, chipId: string): Promise<void> {
  const isThis = isOf(client, chipId);
  await updateJsonFile<PreviewClaim[]>(getPreviewClaimsPath(), (claims) =>
    (claims ?? []).filter((claim) => !isThis(claim)),
  );
}

/** Releases the claims of earlier servers. If the cloud can't be reached, the next start tries again. */
export async function releaseLeftClaims(config: AppConfig, serverStart: Date): Promise<void> {
  const client = getCapabilityClient(config);
  const { value: claims } = await readStateFile<PreviewClaim[]>(getPreviewClaimsPath());
  if (!client || !claims) return;
  for (const { chipId, workersUrl, since } of claims) {
    if (workersUrl !== client.workersUrl || !isOfEarlierServer(since, serverStart)) continue;
    try {
      await client.failPreview(chipId);
      await forgetClaim(client, chipId);
    } catch (error) {
      logWarning("preview", `${chipId} is still claimed by this machine: ${errorMessage(error)}`);
    }
  }
}
