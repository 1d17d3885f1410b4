/** Lower-case words joined by single dashes. Empty when a name has no Latin letter or digit. */
export function slugify(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

const GERMAN: Readonly<Record<string, string>> = { ä: "ae", ö: "oe", ü: "ue", ß: "ss" };

/**
 * The slug of something new. Names that are known by the slug which they once got stay with `slugify`: folders, links and
 * clients' addresses hang on it.
 */
export function slugOfName(name: string): string {
  const latin = name
    .normalize("NFC")
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => GERMAN[letter] ?? letter);
  return slugify(latin.normalize("NFD").replace(/\p{M}/gu, ""));
}
