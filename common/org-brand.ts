/** How an organization presents itself. `companyName` is empty if the organization's name isn't known. */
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

/** Names the organization in a sentence, even if its name isn't known. */
export function orgLabel(brand: Names): string {
  return hasIdentity(brand) ? brandName(brand) : "the organization";
}

/**
 * Describes a colour in words, such as "Acme Ocean #003". Empty if there is none. Only the primary colour includes the
 * brand's name.
 */
export function describeColor(brand: Names & Colors, which: "primary" | "secondary"): string {
  const color = brand[`${which}Color`];
  const name = brand[`${which}ColorName`];
  if (!color || !name) return color ?? "";
  const owner = which === "primary" && hasIdentity(brand) ? `${brandName(brand)} ` : "";
  return `${owner}${name} ${color}`;
}
