/** A skill that an agent can use, as the server lists it. */
export interface Skill {
  id: string;
  name: string;
  source: string;
  /** Only set for skills that come from a plugin. */
  plugin?: string | null;
  description?: string | null;
}

export interface SkillSection {
  title: string;
  skills: Skill[];
}

const FEATURED = [
  "superpowers:brainstorming",
  "superpowers:writing-plans",
  "superpowers:test-driven-development",
  "superpowers:systematic-debugging",
  "superpowers:verification-before-completion",
];

/** Returns the skills whose name, description, plugin or id contains the text. */
export function filterSkills(skills: readonly Skill[], search: string): readonly Skill[] {
  const text = search.trim().toLowerCase();
  if (!text) return skills;
  return skills.filter(({ name, description, plugin, id }) =>
    [name, description, plugin, id].some((part) => part?.toLowerCase().includes(text)),
  );
}

/** Returns the few skills that most people need, and all others grouped by their source. */
export function groupSkills(skills: readonly Skill[]): { featured: Skill[]; sections: SkillSection[] } {
  const sections = new Map<string, SkillSection & { order: number }>();
  for (const skill of skills) {
    if (FEATURED.includes(skill.id)) continue;
    const { title, order } = sectionOf(skill);
    const section = sections.get(title);
    if (section) section.skills.push(skill);
    else sections.set(title, { title, order, skills: [skill] });
  }
  return {
    featured: FEATURED.flatMap((id) => skills.find((skill) => skill.id === id) ?? []),
    sections: [...sections.values()]
      .sort((a, b) => a.order - b.order || a.title.localeCompare(b.title))
      .map(({ title, skills: own }) => ({
        title,
        skills: own.sort((a, b) => a.name.localeCompare(b.name)),
      })),
  };
}

function sectionOf({ source, plugin }: Skill): { title: string; order: number } {
  switch (source) {
    case "plugin":
      return { title: plugin || "Plugin", order: plugin === "superpowers" ? 1 : 2 };
    case "bundled":
      return { title: "Bundled Skills", order: 3 };
    case "user":
      return { title: "User Skills", order: 4 };
    default:
      return { title: "Project Skills", order: 5 };
  }
}
