/**
 * Turns a design's file names into a list of pages with readable names, keeping each file name's
 * original case.
 */
export interface DesignPage {
  file: string;
  name: string;
}

const USUAL_NAMES: Partial<Record<string, string>> = {
  "index.html": "Home",
  "about.html": "About",
  "services.html": "Services",
  "contact.html": "Contact",
};

/** The pages among a design's files, with the home page first. */
export function designPages(files: readonly string[]): DesignPage[] {
  const isFirst = (file: string) => file.toLowerCase() === "index.html";
  // `filter` returns a new array, so sorting it leaves the caller's list untouched.
  return files
    .filter((file) => /\.html$/i.test(file))
    .sort((a, b) => Number(isFirst(b)) - Number(isFirst(a)) || a.localeCompare(b))
    .map((file) => ({ file, name: pageName(file) }));
}

function pageName(file: string): string {
  const name = file.toLowerCase();
  // `Object.hasOwn` keeps inherited properties from being taken for names.
  const usual = Object.hasOwn(USUAL_NAMES, name) ? USUAL_NAMES[name] : undefined;
  return (
    usual ??
    file
      .replace(/\.html$/i, "")
      .replace(/[-_]+/g, " ")
      .replace(/(^|\s)\S/g, (letter) => letter.toUpperCase())
  );
}
