import { builtinCardDefaults, type CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { TaskTemplate } from "../../../common/task-template.js";

/** A template in its editor, with every option chosen. */
export interface TemplateDraft {
  name: string;
  group: string;
  prompt: string;
  options: CompleteCardDefaults;
  skills: string[];
}

export function draftOf(template: TaskTemplate | null): TemplateDraft {
  return {
    name: template?.name ?? "",
    group: template?.group ?? "",
    prompt: template?.prompt ?? "",
    options: { ...builtinCardDefaults, ...template?.options },
    skills: template?.skills ?? [],
  };
}

/** What is sent to be stored. Null while something that a template needs is missing. */
export function templateInput(draft: TemplateDraft) {
  const name = draft.name.trim();
  if (!name || !draft.prompt.trim()) return null;
  return { ...draft, name, group: draft.group.trim() || null, options: { ...draft.options } };
}

export type TemplateInput = NonNullable<ReturnType<typeof templateInput>>;
