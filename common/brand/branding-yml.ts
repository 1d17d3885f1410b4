import type { OrgBrand } from "../org-brand.js";

/** An organization's brand guide as the text of a `branding.yml`; null while it has none that can be written. */
export function renderBrandingYml(
  _brand: Readonly<OrgBrand>,
  _files: { logoPath?: string; emailTemplatePath?: string } = {},
): string | null {
  return null;
}
