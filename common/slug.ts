/** Lower-case words joined by single dashes. Empty when a name has no Latin letter or digit. */
export function slugify(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "");
}
