import { oneLine } from "../one-line.js";
import type { ArchivedProjectRow, CoworkerItem, CoworkerProject } from "../records/cowork.js";

/** Only this much of an item is searched, because its input or result can be huge. */
const DEEPEST_LEVEL = 6;
const MOST_STRINGS = 200;
const LONGEST_STRING = 2_000;

/** How much text is shown around a match. */
const CHARACTERS_BEFORE = 30;
const CHARACTERS_AFTER = 50;

/** Separates the texts of an item, so that no match spans two of them. */
const SEPARATOR = " \u0001 ";

type SearchedItem = Pick<CoworkerItem, "title" | "type" | "status" | "input" | "output">;

/** Whether every word of the query occurs somewhere in the item. An empty query matches everything. */
export function matchesQuery(item: SearchedItem, query: string): boolean {
  const words = wordsOf(query);
  if (words.length === 0) return true;
  const texts = [item.title, item.type, item.status, ...contentsOf(item)];
  return holdsAll(texts.join(SEPARATOR), words);
}

/**
 * Adds the texts and numbers in a value to `found`, including those in nested lists and objects. Stops at the limits
 * above.
 */
export function collectSearchStrings(value: unknown, found: string[] = [], level = 0): string[] {
  if (level > DEEPEST_LEVEL || found.length >= MOST_STRINGS) return found;
  if (typeof value === "string") {
    if (value) found.push(value.slice(0, LONGEST_STRING));
  } else if (typeof value === "number" || typeof value === "boolean") {
    found.push(String(value));
  } else if (typeof value === "object" && value !== null) {
    for (const member of Object.values(value)) collectSearchStrings(member, found, level + 1);
  }
  return found;
}

/** Returns excerpts around the searched words that the title lacks. Null if there are none. */
export function archiveSearchSnippets(item: SearchedItem, query: string): string | null {
  const title = item.title.toLowerCase();
  const missing = wordsOf(query).filter((word) => !title.includes(word));
  if (missing.length === 0) return null;
  const contents = contentsOf(item);
  const snippets: string[] = [];
  for (const word of missing) {
    if (snippets.some((snippet) => snippet.toLowerCase().includes(word))) continue;
    const text = contents.find((content) => content.toLowerCase().includes(word));
    if (text !== undefined) snippets.push(excerpt(text, word));
  }
  return snippets.join(" ") || null;
}

/** Finds archived projects by their name or by their archived items. */
export function searchArchivedProjects(
  projects: readonly CoworkerProject[],
  archivedItems: readonly CoworkerItem[],
  query: string,
): ArchivedProjectRow[] {
  const words = wordsOf(query);
  return projects
    .filter((project) => project.archived)
    .map((project) => ({ project, items: archivedItems.filter((item) => item.projectId === project.id) }))
    .filter(
      ({ project, items }) =>
        holdsAll(project.name, words) || items.some((item) => matchesQuery(item, query)),
    )
    .map(({ project: { id, name, updatedAt }, items }) => ({ id, name, updatedAt, itemCount: items.length }));
}

function wordsOf(query: string): string[] {
  return query.toLowerCase().split(/\s+/).filter(Boolean);
}

function holdsAll(text: string, words: readonly string[]): boolean {
  const searched = text.toLowerCase();
  return words.every((word) => searched.includes(word));
}

function contentsOf(item: Pick<SearchedItem, "input" | "output">): string[] {
  return collectSearchStrings(item.output, collectSearchStrings(item.input));
}

function excerpt(text: string, word: string): string {
  const found = text.toLowerCase().indexOf(word);
  const start = Math.max(0, found - CHARACTERS_BEFORE);
  const end = found + word.length + CHARACTERS_AFTER;
  const cut = oneLine(text.slice(start, end));
  return `${start > 0 ? "…" : ""}${cut}${end < text.length ? "…" : ""}`;
}
