import { type JsonObject, textOf } from "../../../common/json.js";
import { anObject } from "../cloud/answer-shapes.js";
import { askCloud } from "../cloud/ask-cloud.js";
import { isRefusal } from "../cloud/cloud-error.js";
import type { CloudAccess } from "../context.js";
import { brandGeneration, clearCurrentBrand, setCurrentBrand, setCurrentOrgId } from "./current-brand.js";
import { rowToOrgBrand } from "./row-to-org-brand.js";
import { writeBackCurrentBrand } from "./write-back.js";

interface LoadOptions {
  /** A cloud that can't be reached says nothing about the brand. */
  keepOnFailure?: boolean;
}

/** Loads the organization's brand from the team cloud and makes it the current one; false when it can't. */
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
  // Renewed in here, so that the brand's files are asked for with the token that the brand came with.
  const access = { ...cloud };
  let isRefused = false;
  const me = await askWhoami(access).catch((error: unknown) => {
    isRefused = isRefusal(error, 401, 403);
    return null;
  });
  // Somebody has signed in or out meanwhile.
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

/** The same once more, one at a time; a failure leaves the brand as it is. */
export async function refreshOrgBrand(getCloud: () => CloudAccess | null): Promise<void> {
  if (isRefreshing) return;
  isRefreshing = true;
  try {
    await loadOrgBrand(getCloud(), { keepOnFailure: true });
  } finally {
    isRefreshing = false;
  }
}

/** The signed-in person's name; the empty text when nobody can say it. */
export async function cloudWhoamiName(cloud: CloudAccess | null): Promise<string> {
  if (!cloud) return "";
  const me = await askWhoami({ ...cloud }).catch(() => null);
  return textOf(me?.name).trim();
}

const askWhoami = (access: CloudAccess): Promise<JsonObject> => askCloud(access, "/api/whoami", anObject());
