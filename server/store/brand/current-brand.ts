import { NEUTRAL_BRAND, type OrgBrand } from "../../../common/org-brand.js";

let brand: Readonly<OrgBrand> = NEUTRAL_BRAND;
let orgId = "";
let generation = 0;

/** The organization's brand as this process last loaded it. Ask at each use: it changes while the server runs. */
export function currentBrand(): Readonly<OrgBrand> {
  return brand;
}

export function setCurrentBrand(next: Readonly<OrgBrand>): void {
  generation++;
  brand = next;
}

/** After a sign-out, and when nobody knows any more whose brand it is. */
export function clearCurrentBrand(): void {
  setCurrentBrand(NEUTRAL_BRAND);
  orgId = "";
}

/** The organization that the brand belongs to; the empty text while it is not known. */
export function currentOrgId(): string {
  return orgId;
}

export function setCurrentOrgId(id: string): void {
  orgId = id;
}

/** Grows with each change, so that who waited for a brand sees that another one has come meanwhile. */
export function brandGeneration(): number {
  return generation;
}
