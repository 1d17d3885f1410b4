import { type JsonObject, textOf } from "../../../common/json.js";
import { anObject } from "../cloud/answer-shapes.js";
import { askCloud } from "../cloud/ask-cloud.js";
import { isRefusal } from "../cloud/cloud-error.js";
import type { CloudAccess } from "../context.js";
import { brandGeneration, clearCurrentBrand, setCurrentBrand, setCurrentOrgId } from "./current-brand.js";
import { rowToOrgBrand } from "./row-to-org-brand.js";
import { writeBackCurrentBrand } from "./write-back.js";

interface LoadOptions {
  /** Whether to keep the current brand if the cloud can't be reached. */
  keepOnFailure?: boolean;
}

/** Loads the organization's brand from the team cloud and makes it the current one. False if that fails. */
export async function loadOrgBrand(
  cloud: CloudAccess | null,
  { keepOnFailure = false }: LoadOptions = {},
): Promise<boolean> {
  if (!cloud) {
    clearCurrentBrand();
    return false;
  }
  const generation = brandGeneration();
  const isCurrent = () => brandGeneration() === generation;
  // Use one copy for the brand and its files, because `askCloud` may renew the token in it, and both must be fetched
  // with the same token.
  const access = { ...cloud };
  let isRefused = false;
  const me = await askWhoami(access).catch((error: unknown) => {
    isRefused = isRefusal(error, 401, 403);
    return null;
  });
  // The user has signed in or out in the meantime.
  if (!isCurrent()) return false;
  if (!me) {
    if (isRefused || !keepOnFailure) clearCurrentBrand();
    return false;
  }
  const { brand, orgId } = me;
  setCurrentBrand(rowToOrgBrand(brand));
  setCurrentOrgId(typeof orgId === "string" ? orgId : "");
  await writeBackCurrentBrand(access);
  return true;
}

let isRefreshing = false;

/**
 * Loads the brand again, unless it is already being loaded. If the cloud can't be reached, the brand stays as it is.
 */
export async function refreshOrgBrand(getCloud: () => CloudAccess | null): Promise<void> {
  if (isRefreshing) return;
  isRefreshing = true;
  try {
    await loadOrgBrand(getCloud(), { keepOnFailure: true });
  } finally {
    isRefreshing = false;
  }
}

/** Returns the signed-in user's name. Empty if it isn't known. */
export async function cloudWhoamiName(cloud: CloudAccess | null): Promise<string> {
  if (!cloud) return "";
  const me = await askWhoami({ ...cloud }).catch(() => null);
  return textOf(me?.name).trim();
}

const askWhoami = (access: CloudAccess): Promise<JsonObject> => askCloud(access, "/api/whoami", anObject());
