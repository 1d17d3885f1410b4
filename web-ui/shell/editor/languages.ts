/*
 * Combines CodeMirror's list of languages with three more, and finds the language of a file from
 * its path and text. Detection only returns a name and loads nothing. `languageByName` turns that
 * name into a description, whose `load` then fetches the parser. The names in the tables must
 * therefore match those in `all` exactly.
 */
import { LanguageDescription, LanguageSupport, StreamLanguage } from "@codemirror/language";
import { languages } from "@codemirror/language-data";

const own: readonly LanguageDescription[] = [
  LanguageDescription.of({
    name: "Makefile",
    extensions: ["mk", "mak"],
    filename: /^(GNUmakefile|[Mm]akefile|[Jj]ustfile)$/,
    // The import runs inside `load`, so the mode's module is only fetched when a file needs it.
    load: async () =>
      new LanguageSupport(StreamLanguage.define((await import("./modes/makefile.js")).makefile)),
  }),
  LanguageDescription.of({
    name: "Assembly",
    extensions: ["asm", "nasm"],
    load: async () => new LanguageSupport(StreamLanguage.define((await import("./modes/nasm.js")).nasm)),
  }),
  LanguageDescription.of({
    name: "Ignore",
    filename: /^\.[A-Za-z0-9_-]*ignore$/,
    load: async () =>
      new LanguageSupport(StreamLanguage.define((await import("./modes/ignore-file.js")).ignoreFile)),
  }),
];
/**
 * If two languages share a name, `languageByName` returns the first, so CodeMirror's own come
 * before ours.
 */
const all = [...languages, ...own];

/**
 * `map` has already made a new array, so `sort` doesn't disturb the order of `all`.
 */
export const languageNames: readonly string[] = all
  .map(({ name }) => name)
  .sort((a, b) => a.localeCompare(b));

export function languageByName(name: string | null | undefined): LanguageDescription | null {
  return all.find((language) => language.name === name) ?? null;
}

export interface DetectedLanguage {
  name: string | null;
  source: "filename" | "shebang" | "content" | "none";
}

/** The languages of file names that the editor doesn't know. */
const NAMES: readonly [RegExp, name: string][] = [
  [/^\.env(\..+)?$/, "Properties files"],
  [/^composer\.lock$/, "JSON"],
  [/^\.(bash|zsh)(rc|_profile|_aliases)$|^\.profile$/, "Shell"],
  [/\.twig$/, "Jinja"],
  [/\.S$/, "Gas"],
  [/^\.editorconfig$/, "Properties files"],
];

/**
 * The first match wins, and the patterns see the whole first line, including the interpreter's
 * path and arguments.
 */
const INTERPRETERS: readonly [RegExp, name: string][] = [
  [/\bpython[0-9.]*\b/, "Python"],
  [/\b(node|deno|bun)\b/, "JavaScript"],
  [/\bphp\b/, "PHP"],
  [/\bruby\b/, "Ruby"],
  [/\bperl\b/, "Perl"],
  [/\b(bash|sh|zsh|ksh|dash)\b/, "Shell"],
];

/**
 * Tries the clues from the cheapest to the most costly, and the first hit decides. An interpreter
 * that the table doesn't list falls through to the content checks.
 */
export function detectLanguage(path: string, text: string): DetectedLanguage {
  // Without a slash, `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole path.
  const fileName = path.slice(path.lastIndexOf("/") + 1);
  const byName =
    LanguageDescription.matchFilename(all, fileName)?.name ??
    NAMES.find(([pattern]) => pattern.test(fileName))?.[1];
  if (byName) return { name: byName, source: "filename" };
  const [firstLine = ""] = text.split("\n", 1);
  const interpreter =
    firstLine.startsWith("#!") && INTERPRETERS.find(([pattern]) => pattern.test(firstLine))?.[1];
  if (interpreter) return { name: interpreter, source: "shebang" };
  if (/^\s*<\?php\b/.test(text)) return { name: "PHP", source: "content" };
  // The pattern spares other texts a full parse. It also keeps out a text such as "12", which
  // `JSON.parse` would accept.
  if (/^\s*[{[]/.test(text) && isJson(text)) return { name: "JSON", source: "content" };
  return { name: null, source: "none" };
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
