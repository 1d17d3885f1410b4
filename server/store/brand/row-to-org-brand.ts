import { NEUTRAL_BRAND, type OrgBrand } from "../../../common/org-brand.js";
import { type OrgBrandRow, orgBrandRowSchema } from "../../../common/records/brand.js";

/**
 * Converts the cloud's record of a brand. Returns the neutral brand if the record is invalid or has no company name.
 */
export function rowToOrgBrand(row: unknown): Readonly<OrgBrand> {
  const parsed = orgBrandRowSchema.safeParse(row);
  return parsed.success && parsed.data.company_name?.trim() ? toOrgBrand(parsed.data) : NEUTRAL_BRAND;
}

function toOrgBrand(row: OrgBrandRow): OrgBrand {
  return {
    companyName: row.company_name ?? "",
    nameNote: filled(row.name_note),
    shortName: filled(row.short_name),
    legalName: filled(row.legal_name),
    foundedYear: row.founded_year ?? undefined,
    foundedNote: filled(row.founded_note),
    primaryColor: filled(row.primary_color),
    primaryColorName: filled(row.primary_color_name),
    secondaryColor: filled(row.secondary_color),
    secondaryColorName: filled(row.secondary_color_name),
    documentFont: filled(row.document_font),
    tagline: filled(row.tagline),
    siteUrl: filled(row.site_url),
    voice: row.voice ?? undefined,
    guideYaml: filled(row.guide_yaml),
    hasLogo: row.has_logo,
    logoType: filled(row.logo_type),
    hasEmailTemplate: row.has_email_template,
    // Agents may send mails only if the record says exactly this.
    emailSendPolicy: row.email_send_policy === "send_allowed" ? "send_allowed" : "draft_only",
    updatedAt: filled(row.updated_at),
  };
}

const filled = (text: string | null | undefined) => (text?.trim() ? text : undefined);
