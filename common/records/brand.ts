import { z } from "zod";

/**
 * People type the values in the cloud, and any may be missing. One invalid value must not make the others unreadable.
 */
const text = z.string().nullish().catch(null);
const flag = z.preprocess((value) => value === true || value === 1, z.boolean());
const texts = z.preprocess(
  (value) => (Array.isArray(value) ? value.filter((item) => typeof item === "string") : []),
  z.array(z.string()),
);

const voiceSchema = z.object({
  tone: z.string().catch(""),
  bannedWords: texts,
  bannedPhrases: texts,
  rules: texts,
});

/** An organization's brand as its cloud stores it. */
export const orgBrandRowSchema = z.looseObject({
  company_name: text,
  name_note: text,
  short_name: text,
  legal_name: text,
  founded_year: z.number().int().nullish().catch(null),
  founded_note: text,
  primary_color: text,
  primary_color_name: text,
  secondary_color: text,
  secondary_color_name: text,
  document_font: text,
  tagline: text,
  site_url: text,
  voice: voiceSchema.nullish().catch(null),
  guide_yaml: text,
  has_logo: flag,
  logo_type: text,
  has_email_template: flag,
  email_send_policy: text,
  updated_at: text,
});

export type OrgBrandRow = z.infer<typeof orgBrandRowSchema>;

/** A client's brand profile as the team stores it. */
export const clientBrandSchema = z.looseObject({
  client_slug: z.string(),
  name: text,
  description: text,
  vision: text,
  competitors: texts,
  future: text,
  tone: text,
  target_audience: text,
});

export type ClientBrand = z.infer<typeof clientBrandSchema>;
