import { TASK_SKILLS } from "../new-task/resolve-form.js";

export const SKILLS_FRESH_MS = 300_000;

/** What cards get while nobody has chosen, as far as the project has it. */
export function usualSkills(offered: readonly { id: string }[] | undefined): string[] {
  return TASK_SKILLS.filter((id) => offered?.some((skill) => skill.id === id));
}
