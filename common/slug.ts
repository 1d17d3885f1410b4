/** Lower-case words joined by single dashes. Empty if the name has no Latin letter or digit. */
export function slugify(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

const GERMAN: Readonly<Record<string, string>> = { ä: "ae", ö: "oe", ü: "ue", ß: "ss" };

/**
 * Creates the slug for a new name. Names that already have a slug must keep using `slugify`, because folders, links and
 * clients' addresses depend on it.
 */
export function slugOfName(name: string): string {
  const latin = name
    .normalize("NFC")
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => GERMAN[letter] ?? letter);
  return slugify(latin.normalize("NFD").replace(/\p{M}/gu, ""));
}
