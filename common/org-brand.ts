/** How an organization presents itself. Without a name it is the neutral brand. */
export interface OrgBrand {
  companyName: string;
  nameNote?: string;
  shortName?: string;
  legalName?: string;
  foundedYear?: string;
  foundedNote?: string;
  primaryColor?: string;
  primaryColorName?: string;
  secondaryColor?: string;
  secondaryColorName?: string;
  documentFont?: string;
  tagline?: string;
  siteUrl?: string;
  voice?: { tone: string; bannedWords: string[]; bannedPhrases: string[]; rules: string[] };
  guideYaml?: string;
  hasLogo?: boolean;
  logoType?: string;
  hasEmailTemplate?: boolean;
  emailSendPolicy: "send_allowed" | "draft_only";
  updatedAt?: string;
}

export const NEUTRAL_BRAND: Readonly<OrgBrand> = { companyName: "", emailSendPolicy: "draft_only" };

type Names = Pick<OrgBrand, "companyName" | "shortName">;

export function hasIdentity(brand: Names): boolean {
  return brand.companyName.trim() !== "";
}

export function brandName(brand: Names): string {
  return (brand.shortName || brand.companyName).trim();
}

/** Stands in sentences about the organization, also while nobody knows its name. */
export function orgLabel(brand: Names): string {
  return hasIdentity(brand) ? brandName(brand) : "the organization";
}
