import type { ProjectRegistry } from "./project-registry.js";

/**
 * Registers a folder that Plenara keeps for itself. Returns the project's slug, which gets a number if the user already
 * has a project with that name.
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
