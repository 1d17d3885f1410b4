import { isObject } from "../../../common/json.js";
import { cloudFetch, withSilenceLimit } from "../cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../cloud/platform-cloud-config.js";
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
  const answer = await askWhoami(access).catch(() => null);
  // Somebody has signed in or out meanwhile.
  if (!isCurrent()) return false;
  if (!answer?.ok) {
    if (answer?.isRefused || !keepOnFailure) clearCurrentBrand();
    return false;
  }
  const { brand, orgId } = answer.me;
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
  const answer = await askWhoami({ ...cloud }).catch(() => null);
  const name = answer?.ok ? answer.me.name : null;
  return typeof name === "string" ? name.trim() : "";
}

type Whoami = { ok: true; me: Record<string, unknown> } | { ok: false; isRefused: boolean };

function askWhoami(access: CloudAccess): Promise<Whoami> {
  const address = `${withoutTrailingSlashes(access.workersUrl)}/api/whoami`;
  return withSilenceLimit(async (signal) => {
    const response = await cloudFetch(access, address, { signal });
    if (!response.ok) return { ok: false, isRefused: response.status === 401 || response.status === 403 };
    const me: unknown = await response.json();
    // A sign-in page of some network in between also answers with 200.
    return isObject(me) ? { ok: true, me } : { ok: false, isRefused: false };
  });
}
