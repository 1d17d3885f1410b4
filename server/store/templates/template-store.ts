import { join } from "node:path";
import type { CardDefaults } from "../../../common/records/project.js";
import { normalizeTemplate, type TaskTemplate } from "../../../common/task-template.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { drawShortId } from "../../lib/short-id.js";
import { readStateFile, UnreadableFileError, updateJsonFile } from "../json-file.js";
import { getDataDir } from "../paths.js";

export interface TemplateInput {
  name: string;
  prompt: string;
  group?: string | null;
  skills: string[];
  options?: CardDefaults;
}

export type StoredTemplate = TemplateInput & { id: string };

const templatesPath = () => join(getDataDir(), "templates.json");

/** Returns the user's own templates, oldest first. */
export async function readTemplates(): Promise<TaskTemplate[]> {
  const { value } = await readStateFile<unknown[]>(templatesPath());
  return listOf(value).map(normalizeTemplate);
}

/** Returns the template as it was stored. */
export async function addTemplate(input: TemplateInput): Promise<StoredTemplate> {
  const template = { ...input, id: drawShortId() };
  await changeTemplates((templates) => [...templates, template]);
  return template;
}

/**
 * Changes a template. Missing fields stay as they are. `began` has the values that a form started with. If it is given,
 * keeps what others have changed since then, and throws if they have changed the same field.
 */
export async function updateStoredTemplate(
  id: string,
  changes: Partial<TemplateInput>,
  began?: object,
): Promise<TaskTemplate> {
  let changed: unknown;
  await changeTemplates(async (templates) => {
    const index = templates.findIndex((template) => idOf(template) === id);
    if (index === -1) throw new Error(`Template not found: ${id}`);
    const stored = Object(templates[index]);
    // Merge with the normalized template, because that is the one that the page shows. Older files contain other forms.
    const shown = began ? { ...stored, ...normalizeTemplate(stored) } : stored;
    changed = { ...(await mergeEdits(shown, changes, began)), id };
    return templates.with(index, changed);
  });
  return normalizeTemplate(changed);
}

export async function deleteStoredTemplate(id: string): Promise<void> {
  await changeTemplates((templates) => templates.filter((template) => idOf(template) !== id));
}

async function changeTemplates(
  change: (templates: unknown[]) => unknown[] | Promise<unknown[]>,
): Promise<void> {
  await updateJsonFile<unknown[]>(templatesPath(), (stored) => change(listOf(stored)));
}

function listOf(stored: unknown[] | null): unknown[] {
  if (stored === null) return [];
  if (!Array.isArray(stored)) throw new UnreadableFileError(templatesPath());
  return stored;
}

/** Returns the id as a text, because older files also contain numbers. */
function idOf(template: unknown): string {
  return normalizeTemplate(template).id;
}
