import { isPlainName } from "./plain-name.js";
import { slugify } from "./slug.js";

/** The project in which designs are created. The app manages its folder itself. */
export const DESIGN_DNA_PROJECT_NAME = "Vediza DAV";

/**
 * Explains why a project of the team can't be added to this machine. Null if it can. The project's slug becomes a
 * folder on this machine, and must be the same on all machines.
 */
export function slugRefusal({ name, slug }: { name: string; slug: string }): string | null {
  if (isPlainName(slug) && slugify(slug) === slug) return null;
  return `${name} can't be joined: "${slug}" is no name for a project.`;
}
