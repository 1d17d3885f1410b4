import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { brandWritingRules } from "../../../common/brand/writing-rules.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { currentBrand, currentOrgId } from "../../store/brand/current-brand.js";
import { getBrandDir, getBundledEmailDir } from "../../store/paths.js";

export interface EmailTemplate {
  html: string;
  /** How the organization wants it filled. */
  rules: string;
}

/** The one organization whose template may also lie in its people's home folders or come with the app. */
const MAKER = "kelvaro";

/** The template for the organization's mails; null when it has none. */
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
  // The files outlive a sign-out, and the next user may belong to somebody else.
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

/** Null also for an empty file, and for one that can't be read. */
async function textOf(path: string): Promise<string | null> {
  const text = await readFile(path, "utf8").catch(() => "");
  return text || null;
}
