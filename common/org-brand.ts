/** How an organization presents itself. Without a name it is the neutral brand. */
export interface OrgBrand {
  companyName: string;
  nameNote?: string;
  shortName?: string;
  legalName?: string;
  foundedYear?: number;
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
type Colors = Pick<OrgBrand, "primaryColor" | "primaryColorName" | "secondaryColor" | "secondaryColorName">;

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

/** A colour as a person would say it; the empty text without one. Only the primary one is known by the brand's name. */
export function describeColor(brand: Names & Colors, which: "primary" | "secondary"): string {
  const color = brand[`${which}Color`];
  const name = brand[`${which}ColorName`];
  if (!color || !name) return color ?? "";
  const owner = which === "primary" && hasIdentity(brand) ? `${brandName(brand)} ` : "";
  return `${owner}${name} ${color}`;
}
