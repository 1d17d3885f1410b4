/*
 * Saves a draft and, when an error leaves the outcome open, looks in the registry for a submission
 * that matches it. A match counts as success; otherwise the caller gets the error of the save.
 */
import type { ChipDraft } from "../../../common/cowork/chip-package.js";
import { holdsDraft } from "../../../common/cowork/saved-draft.js";
import { CloudError } from "../../store/cloud/cloud-error.js";
import type { CapabilityClient } from "./registry/capability-client.js";
import type { SavedDraft } from "./registry/review-records.js";

type Registry = Pick<CapabilityClient, "saveDraft" | "submissions" | "reviewedVersion">;

/** Saves a version of a chip. If the response was lost, checks whether the registry has saved it. */
export async function saveDraft(client: Registry, id: string, draft: ChipDraft): Promise<SavedDraft> {
  try {
    return await client.saveDraft(id, draft);
  } catch (error) {
    if (error instanceof CloudError && !error.mayHaveHappened) throw error;
    // A failed lookup counts as not found, so it can't hide the first error.
    const saved = await findSaved(client, id, draft).catch(() => null);
    if (saved) return saved;
    throw error;
  }
}

async function findSaved(client: Registry, id: string, draft: ChipDraft): Promise<SavedDraft | null> {
  const submissions = await client.submissions();
  const own = submissions.find(({ capabilityId, mine }) => capabilityId === id && mine === true);
  // The same hash as the draft's base means that the registry still has what the draft started
  // from.
  if (!own || own.reviewHash === draft.baseHash) return null;
  const { files, reviewHash } = await client.reviewedVersion(id, own.version);
  // The hashes differ if the submission changed between the two calls.
  return reviewHash === own.reviewHash && holdsDraft(own, files, draft)
    ? { version: own.version, reviewHash }
    : null;
}
