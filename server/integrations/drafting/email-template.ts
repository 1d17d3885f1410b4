import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { brandWritingRules } from "../../../common/brand/writing-rules.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { currentBrand, currentOrgId } from "../../store/brand/current-brand.js";
import { getBrandDir, getBundledEmailDir } from "../../store/paths.js";

export interface EmailTemplate {
  html: string;
  /** The organization's rules for filling in the template. */
  rules: string;
}

/** The only organization whose template may also be in the user's home folder or come with the app. */
const MAKER = "kelvaro";

/** Returns the template for the organization's mails. Null if there is none. */
export async function findEmailTemplate(): Promise<EmailTemplate | null> {
  const organization = currentOrgId();
  return (
    (await ofOrganization(organization)) ??
    (organization === MAKER ? ((await ofHomeFolder()) ?? (await ofApp())) : null)
  );
}

async function ofOrganization(id: string): Promise<EmailTemplate | null> {
  const orgBrand = currentBrand();
  if (!orgBrand.hasEmailTemplate || !id) return null;
  const path = join(getBrandDir(), "email-template.html");
  // Check whose template this is, because the files stay after a sign-out, and the next user may belong to another
  // organization.
  if ((await textOf(`${path}.org`)) !== id) return null;
  const html = await textOf(path);
  return html === null ? null : { html, rules: brandWritingRules("email", { orgBrand }) };
}

async function ofHomeFolder(): Promise<EmailTemplate | null> {
  const rules = await textOf(join(claudeConfigDir(), "branding.yml"));
  if (!rules || !/^email:/m.test(rules)) return null;
  const html = await textOf(join(claudeConfigDir(), "templates", `${MAKER}-email-template.html`));
  return html === null ? null : { html, rules };
}

async function ofApp(): Promise<EmailTemplate | null> {
  const folder = getBundledEmailDir();
  const [html, rules] = await Promise.all([
    textOf(join(folder, "template.html")),
    textOf(join(folder, "rules.md")),
  ]);
  return html === null || rules === null ? null : { html, rules };
}

/** Returns a file's text. Null if the file is missing, empty or unreadable. */
async function textOf(path: string): Promise<string | null> {
  const text = await readFile(path, "utf8").catch(() => "");
  return text || null;
}
