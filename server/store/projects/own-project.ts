import type { ProjectRegistry } from "./project-registry.js";

/**
 * Registers a folder that the program keeps for itself, and gives the project's slug. The user may have a project of
 * that name already.
 */
export async function registerOwnProject(
  registry: ProjectRegistry,
  { folder, name, slug }: { folder: string; name: string; slug: string },
): Promise<string> {
  const taken = new Set(registry.slugsInUse().map((each) => each.toLowerCase()));
  let free = slug;
  for (let count = 2; taken.has(free); count++) free = `${slug}-${count}`;
  const { id } = await registry.add(folder, name, null, free);
  const made = await registry.resolveSlug(id);
  if (!made) throw new Error(`Could not resolve ${name} project slug`);
  return made;
}
