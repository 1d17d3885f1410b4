import { textOf } from "../../../common/json.js";
import type { CardOwner } from "../../../common/records/session.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { CloudAccess } from "../context.js";
import { anObject } from "./answer-shapes.js";
import { askCloud } from "./ask-cloud.js";
import { tokenFingerprint } from "./token-outcome.js";

const WHOAMI_LIMIT_MS = 2_500;
const owners = new Map<string, CardOwner | null>();

const keyOf = ({ workersUrl, apiToken }: CloudAccess) =>
  `${withoutTrailingSlashes(workersUrl)} ${tokenFingerprint(apiToken)}`;

/** Checks whether the cloud has already said who owns the token, even if it knows no name. */
export const isOwnerKnown = (cloud: CloudAccess) => owners.has(keyOf(cloud));

/** Returns the owner of the machine's token. Null if the owner has no name or the cloud doesn't answer. */
export async function tokenOwner(cloud: CloudAccess): Promise<CardOwner | null> {
  const key = keyOf(cloud);
  const known = owners.get(key);
  if (known !== undefined) return known;
  try {
    const request = { silenceMs: WHOAMI_LIMIT_MS };
    const answer = await askCloud({ ...cloud }, "/api/whoami", anObject(), request);
    const name = textOf(answer.name).trim();
    const sub = textOf(answer.quellanSub);
    const owner = name ? { name, ...(sub && { sub }) } : null;
    owners.set(key, owner);
    return owner;
  } catch {
    return null;
  }
}
