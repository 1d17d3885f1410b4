/*
 * Remembers the last few projects used on each board and builds the label under which a project is
 * shown. Remembering one reads the board's list, puts the project first and writes the shortened
 * list back. Stored entries are checked on each read, and unusable ones are dropped.
 */
import { isObject } from "../../common/json.js";
import { TICKET_KEY_PATTERN } from "../../common/tickets.js";
import { readStoredJson, writeStored } from "./stored.js";

export interface MarrowbyProject {
  key: string;
  name: string;
  account?: string | null;
}

const MAX_RECENT = 5;

const storageKey = (boardSlug: string) => `marrowby:recentProjects:${boardSlug}`;

/** Returns the projects that were last used on a board, newest first. */
export function recentMarrowbyProjects(boardSlug: string): MarrowbyProject[] {
  const stored = readStoredJson(storageKey(boardSlug));
  return (Array.isArray(stored) ? stored : [])
    .flatMap((entry) => projectOf(entry) ?? [])
    .slice(0, MAX_RECENT);
}

export function rememberMarrowbyProject(boardSlug: string, project: MarrowbyProject): void {
  const recent = recentMarrowbyProjects(boardSlug);
  const known = recent.find(({ key }) => key === project.key);
  const { key, name } = project;
  // A project given without its account keeps the one remembered earlier. The old entry is
  // filtered out below, so reuse moves a project to the front.
  const first = { key, name, account: project.account ?? known?.account ?? null };
  const list = [first, ...recent.filter((other) => other.key !== key)].slice(0, MAX_RECENT);
  writeStored(storageKey(boardSlug), JSON.stringify(list));
}

export function marrowbyProjectLabel({ key, name, account }: MarrowbyProject): string {
  // For example "Client · Site (WEB)", or just "WEB" without a name and account.
  const label = name.trim() ? `${name.trim()} (${key})` : key;
  return account?.trim() ? `${account.trim()} · ${label}` : label;
}

function projectOf(entry: unknown): MarrowbyProject | null {
  if (!isObject(entry)) return null;
  const { key, name, account } = entry;
  if (typeof key !== "string" || !TICKET_KEY_PATTERN.test(key) || typeof name !== "string") return null;
  return { key, name, account: typeof account === "string" ? account : null };
}
