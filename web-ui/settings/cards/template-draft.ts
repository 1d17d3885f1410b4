import { builtinCardDefaults, type CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { TaskTemplate } from "../../../common/task-template.js";

/** A template as its editor shows it. Options that the template doesn't set have their default values. */
export interface TemplateDraft extends CompleteCardDefaults {
  name: string;
  group: string;
  prompt: string;
  skills: string[];
}

export function draftOf(template: TaskTemplate | null): TemplateDraft {
  return {
    ...builtinCardDefaults,
    ...template?.options,
    name: template?.name ?? "",
    group: template?.group ?? "",
    prompt: template?.prompt ?? "",
    skills: template?.skills ?? [],
  };
}

/** Returns the template to save. Null if the name or prompt is missing. */
export function templateInput(draft: TemplateDraft) {
  const { name, prompt } = draft;
  return name.trim() && prompt.trim() ? recordOf(draft) : null;
}

function recordOf({ name, group, prompt, skills, ...options }: TemplateDraft) {
  return { name: name.trim(), group: group.trim() || null, prompt, skills, options };
}

export type TemplateInput = ReturnType<typeof recordOf>;

/**
 * Returns the values that the edit started from, so that the server can keep what others have changed since. Omits
 * options that the template didn't set.
 */
export function templateBefore(began: TemplateDraft, template: TaskTemplate) {
  const { options, ...texts } = recordOf(began);
  const chosen = Object.entries(options).filter(([name]) => name in (template.options ?? {}));
  return { ...texts, options: Object.fromEntries(chosen) };
}
