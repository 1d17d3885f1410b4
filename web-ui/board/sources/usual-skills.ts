import { TASK_SKILLS } from "../new-task/resolve-form.js";

export const SKILLS_FRESH_MS = 300_000;

/** Returns the default skills of a new card, as far as the project has them. */
export function usualSkills(offered: readonly { id: string }[] | undefined): string[] {
  return TASK_SKILLS.filter((id) => offered?.some((skill) => skill.id === id));
}
