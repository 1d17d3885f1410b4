/*
 * Decides whether a chip's text can be saved, and derives an id from its label. Each check returns
 * a message for the user, or null if it passes. `chipProblem` combines them for the editor's text
 * and stops at the first problem.
 */
import { CHIP_ID, type ChipFile, SKILL_FILE } from "../../../common/cowork/chip-package.js";
import { isObject, parseJson } from "../../../common/json.js";
import { type ChipText, chipPath, filesToSave, hasPackage, NO_FAMILY } from "./chip-text.js";

const MAX_DERIVED_ID = 60;

/**
 * "SEO Audit!" becomes "seo-audit-" and then "seo-audit". A label without a-z or digits gives an
 * empty id, which the draft check reports.
 */
export function chipIdFromLabel(label: string): string {
  return label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_DERIVED_ID);
}

/** Returns the first problem that prevents a chip from being saved. Null if there is none. */
export function validateChipDraft(
  id: string,
  label: string,
  files: readonly ChipFile[],
  summary: string,
): string | null {
  // Check the label first, because the user can't type an id. It is made from the label.
  if (!label.trim()) return "A chip needs a label.";
  if (!id) return "A chip needs an id.";
  if (!CHIP_ID.test(id)) return "A chip id may only contain letters, numbers, hyphens and underscores.";
  // A chip without files is valid if it has a sample request.
  if (files.length === 0) return summary ? null : "A chip needs a SKILL.md or a sample request.";
  const skill = files.find(({ path }) => chipPath(path) === SKILL_FILE);
  if (!skill) return "A chip needs a SKILL.md.";
  if (!skill.content.trim()) return "SKILL.md is empty.";
  const paths = new Set<string>();
  for (const { path: typed } of files) {
    // Compare the path from `chipPath`, not the typed one, so that two spellings of one path count
    // as duplicates.
    const path = chipPath(typed);
    if (!path) return "A file needs a path.";
    if (path.startsWith("/") || path.split("/").includes("..") || path.includes("\0")) {
      return `"${typed}" is not allowed: file paths must stay inside the skill directory.`;
    }
    if (paths.has(path)) return `Two files share the path "${path}".`;
    paths.add(path);
  }
  return null;
}

export function checkSampleInput(input: string): string | null {
  const value = parseJson(input);
  if (value === undefined) return "The sample input is not valid JSON.";
  return isObject(value) ? null : "The sample input must be a JSON object.";
}

export function chipProblem(id: string, text: ChipText): string | null {
  const summary = text.summary.trim();
  const problem = validateChipDraft(id, text.label, filesToSave(text), summary);
  if (problem) return problem;
  if (!text.family) return NO_FAMILY;
  // The input matters only when a sample request and a package are both present.
  return summary && hasPackage(text) ? checkSampleInput(text.input) : null;
}
