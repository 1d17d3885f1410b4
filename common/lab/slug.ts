import { slugify } from "../slug.js";

/** Leaves room for what stands behind it in the name of a file. */
const MAX_SLUG_CHARACTERS = 200;

/** The stem under which a blueprint's files lie in its repository. */
export function blueprintSlug(name: string): string {
  return slugify(slugify(name).slice(0, MAX_SLUG_CHARACTERS)) || "design";
}

/** With the first number behind it that nobody has, where the plain one is taken. */
export function uniqueBlueprintSlug(name: string, taken: ReadonlySet<string>): string {
  const slug = blueprintSlug(name);
  let unique = slug;
  for (let count = 2; taken.has(unique); count++) unique = `${slug}-${count}`;
  return unique;
}
