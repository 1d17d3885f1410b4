import { NEUTRAL_BRAND, type OrgBrand } from "../../../common/org-brand.js";

let brand: Readonly<OrgBrand> = NEUTRAL_BRAND;

/** The organization's brand as this process last loaded it. Ask at each use: it changes while the server runs. */
export function currentBrand(): Readonly<OrgBrand> {
  return brand;
}

export function setCurrentBrand(next: Readonly<OrgBrand>): void {
  brand = next;
}
