import { slugify } from "../slug.js";

/** Leaves room for a number and an extension in the file name. */
const MAX_SLUG_CHARACTERS = 200;

/** The name of a blueprint's files in its repository, without extension. */
export function blueprintSlug(name: string): string {
  return slugify(slugify(name).slice(0, MAX_SLUG_CHARACTERS)) || "design";
}

/** Adds the first free number if the name is taken. */
export function uniqueBlueprintSlug(name: string, taken: ReadonlySet<string>): string {
  const slug = blueprintSlug(name);
  let unique = slug;
  for (let count = 2; taken.has(unique); count++) unique = `${slug}-${count}`;
  return unique;
}
