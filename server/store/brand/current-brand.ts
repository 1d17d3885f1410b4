import { NEUTRAL_BRAND, type OrgBrand } from "../../../common/org-brand.js";

let brand: Readonly<OrgBrand> = NEUTRAL_BRAND;
let orgId = "";
let generation = 0;

/**
 * Returns the organization's brand as this process last loaded it. Call this for each use, because the brand changes
 * while the server runs.
 */
export function currentBrand(): Readonly<OrgBrand> {
  return brand;
}

export function setCurrentBrand(next: Readonly<OrgBrand>): void {
  generation++;
  brand = next;
}

/** Call this after a sign-out, or if it is no longer known whose brand it is. */
export function clearCurrentBrand(): void {
  setCurrentBrand(NEUTRAL_BRAND);
  orgId = "";
}

/** Returns the id of the organization that the brand belongs to. Empty if it isn't known. */
export function currentOrgId(): string {
  return orgId;
}

export function setCurrentOrgId(id: string): void {
  orgId = id;
}

/**
 * Returns a number that increases with each change. A caller that waited can see from it whether another brand was set
 * in the meantime.
 */
export function brandGeneration(): number {
  return generation;
}
