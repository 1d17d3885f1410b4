import type { CardDefaults } from "../../../common/records/project.js";
import type { TaskTemplate } from "../../../common/task-template.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { RunOptions, TaskForm, TemplateChoices } from "./form-state.js";

export type TemplateScope = "team" | "builtin" | "personal";

export interface ScopedTemplate extends TaskTemplate {
  scope: TemplateScope;
}

/** Merges the lists. The team's templates replace the built-in ones. */
export function mergeTemplateLists(lists: {
  /** Null without a team cloud. */
  team: readonly TaskTemplate[] | null;
  builtin: readonly TaskTemplate[];
  personal: readonly TaskTemplate[];
}): ScopedTemplate[] {
  const scoped = (scope: TemplateScope, list: readonly TaskTemplate[]) =>
    list.map((template) => ({ ...template, scope }));
  const shared = lists.team ? scoped("team", lists.team) : scoped("builtin", lists.builtin);
  return [...shared, ...scoped("personal", lists.personal)];
}

const scopeLabels: Record<TemplateScope, string> = {
  team: "Team",
  builtin: "Built-in",
  personal: "Personal",
};

export interface TemplateGroup {
  /** Null for the templates that come first, without a heading. */
  name: string | null;
  options: { value: string; label: string }[];
}

/**
 * Groups templates for a select. The value of an option is the template's index, because ids may repeat between scopes.
 */
export function groupTemplates(templates: readonly ScopedTemplate[]): TemplateGroup[] {
  const groups = new Map<string | null, TemplateGroup>([[null, { name: null, options: [] }]]);
  templates.forEach(({ name, scope, group = null }, index) => {
    const entry = groups.get(group) ?? { name: group, options: [] };
    entry.options.push({ value: String(index), label: `${name} (${scopeLabels[scope]})` });
    groups.set(group, entry);
  });
  return [...groups.values()].filter(({ options }) => options.length > 0);
}

type Project = Pick<RpcOutputs["project"]["get"], "e2eProductionUrl" | "e2eCriticalPaths">;

const NO_PATHS = "[ONE PATH PER LINE — e.g. 'Login → dashboard', 'Create invoice', 'Run payroll']";

export function applyTemplate(
  form: TaskForm,
  template: TaskTemplate,
  project: Project | undefined,
  /** Undefined until the skills have been read. */
  availableSkills: readonly { id: string }[] | undefined,
): TaskForm {
  const prompt = template.prompt
    .replaceAll("{{productionUrl}}", () => project?.e2eProductionUrl || "[PRODUCTION URL]")
    .replaceAll("{{criticalPaths}}", () => project?.e2eCriticalPaths || NO_PATHS);
  // The user may try several templates in a row. "Revert" must still restore what they typed themselves.
  const isTyped = form.prompt.trim() !== "" && form.prompt !== form.templatePrompt;
  const isTitleTyped =
    form.title.trim() !== "" && (form.templatePrompt === null || form.title !== form.given.title);
  const listed = template.skills.filter((id) => availableSkills?.some((skill) => skill.id === id) ?? true);
  const options = { ...form.options, ...runOptionsOf(template.options) };
  if (form.isFromOutside && options.skipPermissions) options.skipPermissions = form.options.skipPermissions;
  const made = { options, skills: listed.length > 0 ? listed : form.skills };
  return {
    ...form,
    title: template.name,
    prompt,
    previousPrompt: isTyped ? form.prompt : form.previousPrompt,
    previousTitle: isTitleTyped ? form.title : form.previousTitle,
    given: { title: template.name, prompt },
    templatePrompt: prompt,
    templateChoices: { own: ownChoices(form), made },
    ...made,
  };
}

/** Returns the run settings without the templates' changes. What the user has changed since stays. */
function ownChoices({ options, skills, templateChoices }: TaskForm): TemplateChoices {
  if (!templateChoices) return { options, skills };
  const { own, made } = templateChoices;
  const isTouched = ([name, value]: [string, unknown]) => value !== Reflect.get(made.options, name);
  return {
    options: { ...own.options, ...Object.fromEntries(Object.entries(options).filter(isTouched)) },
    // Compares the content, because after a reload the same skills are in another array.
    skills: String(skills) === String(made.skills) ? own.skills : skills,
  };
}

/** Returns what "Revert" changes in the form. Null if there is nothing to restore. */
export function revertForm(form: TaskForm): Partial<TaskForm> | null {
  const { title, prompt, previousTitle, previousPrompt, templatePrompt } = form;
  if (previousTitle === null && previousPrompt === null) return null;
  return {
    title: previousTitle ?? title,
    // If there is no previous prompt, the user had only typed a title before selecting the template. So clear the
    // template's prompt.
    prompt: previousPrompt ?? (prompt === templatePrompt ? "" : prompt),
    previousTitle: null,
    previousPrompt: null,
    ...ownChoices(form),
    templateChoices: null,
  };
}

function runOptionsOf(options: CardDefaults = {}): Partial<RunOptions> {
  const { model, effort, isolation, autoReview, autoCommit, planMode, skipPermissions } = options;
  const all = { model, effort, isolation, autoReview, autoCommit, planMode, skipPermissions };
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined));
}
