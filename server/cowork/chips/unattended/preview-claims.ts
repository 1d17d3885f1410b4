import type { AppConfig } from "../../../../common/records/config.js";
import { isOfEarlierServer } from "../../../lib/fresh.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { readStateFile, updateJsonFile } from "../../../store/json-file.js";
import { getPreviewClaimsPath } from "../../../store/paths.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { getCapabilityClient } from "../registry/clients.js";

/** A chip's preview that this machine makes, so that no other one may. */
interface PreviewClaim {
  chipId: string;
  /** The cloud that gave it. */
  workersUrl: string;
  /** An ISO time. */
  since: string;
}

const isOf = (client: CapabilityClient, chipId: string) => (claim: PreviewClaim) =>
  claim.chipId === chipId && claim.workersUrl === client.workersUrl;

/** A server that is killed can't give a claim back: the next one does. */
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

/** Gives back what an earlier server has claimed. What its cloud doesn't hear now stays for the next start. */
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
