import { compareNumbers } from "./compare-numbers.js";

export type ReleaseEntryType = "new" | "improved" | "fixed" | "security";

/** The types of entries, in the order in which they are counted and shown. */
export const releaseEntryTypes: readonly ReleaseEntryType[] = ["new", "improved", "fixed", "security"];

export interface ReleaseEntry {
  /** Unique within its release. */
  id: string;
  type: ReleaseEntryType;
  title: string;
  summary: string;
  highlight?: boolean;
}

export interface Release {
  version: string;
  /** YYYY-MM-DD */
  date: string;
  headline?: string;
  entries: ReleaseEntry[];
}

/** Compares dotted versions by their numbers. A missing part is 0. Doesn't support pre-releases. */
export function compareReleaseVersions(a: string, b: string): number {
  const numbersOf = (version: string) => version.split(".").map((part) => Number.parseInt(part, 10));
  return compareNumbers(numbersOf(a), numbersOf(b));
}

const newestFirst = (a: Release, b: Release) => compareReleaseVersions(b.version, a.version);

/**
 * Returns the releases after the one that the user saw last, up to the running version. Empty if the user hasn't seen
 * any yet.
 */
export function releasesSince(
  releases: readonly Release[],
  lastSeen: string | null | undefined,
  current: string | null | undefined,
): Release[] {
  if (!lastSeen || !current) return [];
  return releasesUpTo(releases, current).filter(
    ({ version }) => compareReleaseVersions(version, lastSeen) > 0,
  );
}

export function releasesUpTo(releases: readonly Release[], current: string): Release[] {
  return releases.filter(({ version }) => compareReleaseVersions(version, current) <= 0).sort(newestFirst);
}

export interface ReleaseFilter {
  type: ReleaseEntryType | "all";
  query: string;
}

/** Whether an entry has the type and every word of the query, in any order. */
function matchesReleaseFilter(entry: ReleaseEntry, { type, query }: ReleaseFilter): boolean {
  if (type !== "all" && type !== entry.type) return false;
  const text = `${entry.title} ${entry.summary}`.toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

export interface ReleasedEntry {
  entry: ReleaseEntry;
  release: Release;
}

export interface ReleaseWeek {
  /** "Week of March 2" */
  label: string;
  /** The only version, or the oldest and the newest one. */
  versions: string;
  /** Releases with a matching entry, newest first. */
  releases: Release[];
  counts: Record<ReleaseEntryType, number>;
  /** New features and improvements. */
  cards: ReleasedEntry[];
  /** Fixes, including those for security. */
  rows: ReleasedEntry[];
}

/** Groups the matching entries by week, newest first. Leaves out weeks without any. */
export function groupReleasesByWeek(releases: readonly Release[], filter: ReleaseFilter): ReleaseWeek[] {
  const weeks = new Map<number, ReleasedEntry[]>();
  for (const release of [...releases].sort(newestFirst)) {
    const matching = release.entries.filter((entry) => matchesReleaseFilter(entry, filter));
    if (matching.length === 0) continue;
    const monday = mondayOf(release.date);
    const found = matching.map((entry) => ({ entry, release }));
    weeks.set(monday, [...(weeks.get(monday) ?? []), ...found]);
  }
  return [...weeks].sort(([a], [b]) => b - a).map(([monday, entries]) => toWeek(monday, entries));
}

function toWeek(monday: number, entries: ReleasedEntry[]): ReleaseWeek {
  const releases = [...new Set(entries.map(({ release }) => release))];
  const [newest, oldest] = [releases[0]?.version ?? "", releases.at(-1)?.version ?? ""];
  const count = (type: ReleaseEntryType) => entries.filter(({ entry }) => entry.type === type).length;
  const isCard = ({ entry }: ReleasedEntry) => entry.type === "new" || entry.type === "improved";
  // Always in English, like the release notes, and in UTC, because the week must be the same in every time zone.
  const day = new Date(monday).toLocaleDateString("en-US", {
    month: "long",
    day: "numeric",
    timeZone: "UTC",
  });
  return {
    label: `Week of ${day}`,
    versions: releases.length > 1 ? `${oldest} – ${newest}` : newest,
    releases,
    counts: {
      new: count("new"),
      improved: count("improved"),
      fixed: count("fixed"),
      security: count("security"),
    },
    cards: entries.filter(isCard),
    rows: entries.filter((found) => !isCard(found)),
  };
}

/** Returns the start of the week that a day belongs to. */
function mondayOf(date: string): number {
  const day = new Date(`${date}T00:00:00Z`);
  return day.setUTCDate(day.getUTCDate() - ((day.getUTCDay() + 6) % 7));
}
