import { oneLine } from "../one-line.js";
import type { OrgBrand } from "../org-brand.js";
import { findYamlSection, setYamlSectionValue, type YamlSection } from "./yaml-sections.js";

/** The start of every brand guide that this program writes. A file that starts differently is the user's own. */
export const BRANDING_YML_MARK = "# Written by Plenara ";

/** Returns an organization's brand guide as the text of a `branding.yml`. Null if it has none. */
export function renderBrandingYml(
  brand: Readonly<OrgBrand>,
  files: { logoPath?: string; emailTemplatePath?: string } = {},
): string | null {
  if (!brand.guideYaml?.trim()) return null;
  const lines = brand.guideYaml.split(/\r\n|\n|\r/);
  const remove = ({ start, end }: YamlSection) => lines.splice(start, end - start);
  const ownVoice = brand.voice && findYamlSection(lines, "voice");
  if (ownVoice) remove(ownVoice);
  if (files.logoPath) setYamlSectionValue(lines, findYamlSection(lines, "logo"), "path", files.logoPath);
  if (files.emailTemplatePath) {
    setYamlSectionValue(lines, findYamlSection(lines, "email"), "template", files.emailTemplatePath);
  }
  // Keep the name on one line, otherwise the rest of it would count as YAML instead of a comment.
  const company = oneLine(brand.companyName) || "organization";
  return [
    `${BRANDING_YML_MARK}from the ${company} brand. Change it in Quellan, the organization's Brand page. Edits here are replaced.`,
    withSendPolicy(lines, brand.emailSendPolicy).join("\n").trimEnd(),
    ...(brand.voice ? ["", renderVoiceYaml(brand.voice)] : []),
    "",
  ].join("\n");
}

/**
 * Returns a `branding.yml` that only says that the organization has no guide. It replaces an outdated guide, which
 * agents would otherwise still follow.
 */
export function noGuideText({ companyName }: Readonly<OrgBrand>): string {
  const company = oneLine(companyName);
  return `${BRANDING_YML_MARK}for ${company || "this organization"}. ${company || "This organization"} has no brand guide yet. Set one in Quellan, the organization's Brand page.\n`;
}

export function renderVoiceYaml(voice: NonNullable<OrgBrand["voice"]>): string {
  const list = (key: string, items: readonly string[]) =>
    items.length > 0
      ? [`  ${key}:`, ...items.map((item) => `    - ${JSON.stringify(item)}`)]
      : [`  ${key}: []`];
  return [
    "voice:",
    `  tone: ${JSON.stringify(voice.tone)}`,
    ...list("banned_words", voice.bannedWords),
    ...list("banned_phrases", voice.bannedPhrases),
    ...list("rules", voice.rules),
  ].join("\n");
}

/**
 * Replaces what the guide says about sending mail with the organization's setting. Leaves the setting out if the
 * guide's e-mail section can't take another entry.
 */
function withSendPolicy(guide: readonly string[], policy: OrgBrand["emailSendPolicy"]): string[] {
  const lines = guide.filter((line) => !/^\s+sendPolicy:/.test(line));
  const section = findYamlSection(lines, "email");
  if (!section) {
    const last = lines.findLastIndex((line) => line.trim());
    return [...lines.slice(0, last + 1), "email:", `  sendPolicy: ${policy}`];
  }
  const indent = entryIndent(lines.slice(section.start, section.end));
  if (indent !== null) lines.splice(section.start + 1, 0, `${indent}sendPolicy: ${policy}`);
  return lines;
}

/** The indentation for a new entry. Null if the section can't take one and stay valid YAML. */
function entryIndent([header = "", ...entries]: readonly string[]): string | null {
  if (!/^email:\s*(?:#.*)?$/.test(header)) return null;
  const first = entries.find((line) => line.trim() && !line.trimStart().startsWith("#")) ?? "";
  const indent = /^\s*/.exec(first)?.[0] ?? "";
  const isList = /^-(?:\s|$)/.test(first.trimStart());
  return isList || indent.includes("\t") ? null : indent || "  ";
}
