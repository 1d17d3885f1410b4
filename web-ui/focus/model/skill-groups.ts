/** The fields of a skill that decide where it is listed. */
export interface GroupedSkill {
  id: string;
  source: string;
  plugin?: string | null | undefined;
  description?: string | null | undefined;
}

const labels = new Map([
  ["user", "Your skills"],
  ["project", "Project skills"],
  ["bundled", "Bundled"],
]);

/** Groups skills by where they come from, in alphabetical order. */
export function groupSkillsBySource<Skill extends GroupedSkill>(
  skills: readonly Skill[],
): { label: string; skills: Skill[] }[] {
  const groups = new Map<string, Skill[]>();
  for (const skill of skills) {
    const { source, plugin } = skill;
    const label = source === "plugin" ? plugin || "Plugin" : (labels.get(source) ?? source);
    groups.set(label, [...(groups.get(label) ?? []), skill]);
  }
  return [...groups]
    .map(([label, own]) => ({ label, skills: own.sort((a, b) => a.id.localeCompare(b.id)) }))
    .sort((a, b) => a.label.localeCompare(b.label));
}
