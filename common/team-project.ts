import { isPlainName } from "./plain-name.js";
import { slugify } from "./slug.js";

/** The project in which designs are made. Its folder is kept by the app itself. */
export const DESIGN_DNA_PROJECT_NAME = "Vediza DAV";

/**
 * Why a project of the team can't come onto this machine; null when it can. Its slug becomes a folder here, and has
 * to be the same name as there.
 */
export function slugRefusal({ name, slug }: { name: string; slug: string }): string | null {
  if (isPlainName(slug) && slugify(slug) === slug) return null;
  return `${name} can't be joined: "${slug}" is no name for a project.`;
}
