import { CHIP_FAMILIES } from "../../../common/cowork/chip-package.js";
import { isObject, textOf } from "../../../common/json.js";
import { readStoredJson, writeStored } from "../../shell/stored.js";
import type { ChipText } from "./chip-text.js";

const KEY = "voxbury:chipDraftDetails";
const MAX_KEPT = 100;

type Details = Pick<ChipText, "description" | "groupId"> & Partial<Pick<ChipText, "family">>;

/**
 * Stores a draft's family, description and group in this browser, by the draft's hash, because the registry only
 * returns those of published chips.
 */
export function keepDetails(reviewHash: string, { family, description, groupId }: Details): void {
  const others = Object.entries(stored()).filter(([hash]) => hash !== reviewHash);
  const kept = [...others, [reviewHash, { family, description, groupId }]].slice(-MAX_KEPT);
  writeStored(KEY, JSON.stringify(Object.fromEntries(kept)));
}

/**
 * Returns the details that this browser has stored for a draft. Null if there are none, for example because the draft
 * was saved in another browser.
 */
export function detailsOf(reviewHash: string): Details | null {
  const details = Object.hasOwn(stored(), reviewHash) ? stored()[reviewHash] : null;
  if (!isObject(details)) return null;
  const family = CHIP_FAMILIES.find(({ id }) => id === details.family)?.id;
  const texts = { description: textOf(details.description), groupId: textOf(details.groupId) };
  return family ? { family, ...texts } : texts;
}

function stored(): Record<string, unknown> {
  const value = readStoredJson(KEY);
  return isObject(value) ? value : {};
}
