import type { CardDefaults } from "../../../common/records/project.js";
import type { TaskTemplate } from "../../../common/task-template.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import type { RunOptions, TaskForm, TemplateChoices } from "./form-state.js";

export type TemplateScope = "team" | "builtin" | "personal";

export interface ScopedTemplate extends TaskTemplate {
  scope: TemplateScope;
}

/** The team's templates stand in for the built-in ones. */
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
  /** Null for those that stand first, without a heading. */
  name: string | null;
  options: { value: string; label: string }[];
}

/** An option's value is the template's place in the list: ids repeat between scopes. */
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
  /** Missing until they are listed. */
  availableSkills: readonly { id: string }[] | undefined,
): TaskForm {
  const prompt = template.prompt
    .replaceAll("{{productionUrl}}", () => project?.e2eProductionUrl || "[PRODUCTION URL]")
    .replaceAll("{{criticalPaths}}", () => project?.e2eCriticalPaths || NO_PATHS);
  // One template after another: what the user typed is still what they get back.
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

/** How the card would run without its templates. What the user has touched since is theirs. */
function ownChoices({ options, skills, templateChoices }: TaskForm): TemplateChoices {
  if (!templateChoices) return { options, skills };
  const { own, made } = templateChoices;
  const isTouched = ([name, value]: [string, unknown]) => value !== Reflect.get(made.options, name);
  return {
    options: { ...own.options, ...Object.fromEntries(Object.entries(options).filter(isTouched)) },
    // A page that was loaded anew has another list of the same skills.
    skills: String(skills) === String(made.skills) ? own.skills : skills,
  };
}

/** What "Revert" does; null when there is nothing to bring back. */
export function revertForm(form: TaskForm): Partial<TaskForm> | null {
  const { title, prompt, previousTitle, previousPrompt, templatePrompt } = form;
  if (previousTitle === null && previousPrompt === null) return null;
  return {
    title: previousTitle ?? title,
    // The user had typed a title alone when the template came.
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
