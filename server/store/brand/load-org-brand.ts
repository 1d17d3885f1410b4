import type { CloudAccess } from "../context.js";

/** Loads the organization's brand from the team cloud and makes it the current one; false when it can't. */
export async function loadOrgBrand(_cloud: CloudAccess | null): Promise<boolean> {
  return false;
}

/** The same once more, one at a time; a failure leaves the brand as it is. */
export async function refreshOrgBrand(_getCloud: () => CloudAccess | null): Promise<void> {}
