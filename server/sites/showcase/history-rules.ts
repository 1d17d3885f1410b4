import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { isObject } from "../../../common/json.js";

export const showcasePublishSchema = z.looseObject({
  url: z.string(),
  /** The client's slug. If the version has no client, the project's slug. */
  projectSlug: z.string(),
  projectName: z.string(),
  cardId: z.string().optional(),
  cardTitle: z.string().optional(),
  /** The site that this version updates. */
  siteId: z.string().optional(),
  /** Identifies the card whose pages this version continues, by the end of its folder's name. */
  goesOnFrom: z.string().optional(),
  version: z.number().int(),
  publishedAt: z.string(),
  author: z.string().optional(),
  thumbnailUrl: z.string().optional(),
  /** "A" to "F" */
  geoGrade: z.string().optional(),
  geoScore: z.number().optional(),
  type: z.enum(["dna", "site"]).catch("site"),
});

/** One published version. */
export type ShowcasePublish = z.infer<typeof showcasePublishSchema>;

/** A setting, and when it was made. If two machines disagree, the newer one counts. */
export interface TimedSetting<T> {
  value: T;
  at: string;
}

export interface ShowcaseHistory {
  updatedAt: string;
  /**
   * The address at which the history's organization publishes. Only used in this machine's own file, to recognize the
   * organization.
   */
  home?: string;
  /**
   * The storage behind `home`, which stays the same if the organization takes another address. Only used in this
   * machine's own file.
   */
  storage?: string;
  /** Newest first. */
  publishes: ShowcasePublish[];
  /**
   * When previews were removed, by the hash of their address. Everybody can read the shared copy, so it must not have
   * the address itself.
   */
  removed?: Record<string, string>;
  /** Whether a client is hidden, by its key. */
  hidden?: Record<string, TimedSetting<boolean>>;
  /** The name under which a client is listed, by its slug. */
  aliases?: Record<string, TimedSetting<string>>;
}

export const MAX_SHOWCASE_PUBLISHES = 500;
/**
 * How many removals are remembered. Must be higher than the number of publishes in any list, otherwise a removed
 * preview could come back from a machine that still lists it.
 */
const MAX_REMOVED = 5_000;

export const LONG_AGO = new Date(0).toISOString();

export function emptyHistory(): ShowcaseHistory {
  return { updatedAt: LONG_AGO, publishes: [] };
}

const settled = <T>(value: z.ZodType<T>) =>
  z.record(z.string(), z.object({ value, at: z.string() })).catch({});
const partsSchema = z.object({
  removed: z.record(z.string(), z.string()).catch({}),
  hidden: settled(z.boolean()),
  aliases: settled(z.string()),
});

/**
 * Returns a history without its invalid entries, because anybody may have written into the shared copy. Null if the
 * value isn't a history.
 */
export function readHistory(value: unknown): ShowcaseHistory | null {
  if (!isObject(value) || !Array.isArray(value.publishes)) return null;
  const publishes = value.publishes.flatMap((entry) => showcasePublishSchema.safeParse(entry).data ?? []);
  const updatedAt = typeof value.updatedAt === "string" ? value.updatedAt : LONG_AGO;
  return { updatedAt, publishes, ...partsSchema.parse(value) };
}

/** Merges the histories of two machines. */
export function mergeShowcaseHistory(
  local: ShowcaseHistory,
  remote: ShowcaseHistory,
  now = new Date(),
): ShowcaseHistory {
  const kept = new Map<string, ShowcasePublish>();
  for (const publish of [...local.publishes, ...remote.publishes]) {
    const key = publish.url || `${publish.projectSlug}:${publish.version}`;
    const known = kept.get(key);
    if (!known || isBetter(publish, known)) kept.set(key, publish);
  }
  return {
    updatedAt: now.toISOString(),
    publishes: newestFirst([...kept.values()]).slice(0, MAX_SHOWCASE_PUBLISHES),
    removed: newestOf(local.removed, remote.removed),
    hidden: newestSettings(local.hidden, remote.hidden),
    aliases: newestSettings(local.aliases, remote.aliases),
  };
}

/** Whether two histories have the same content, in any order. */
export function isSameHistory(one: ShowcaseHistory, other: ShowcaseHistory): boolean {
  const said = ({ publishes, removed = {}, hidden = {}, aliases = {} }: ShowcaseHistory) =>
    [
      ...publishes.map(({ url, publishedAt }) => ["publish", url, publishedAt]),
      ...Object.entries(removed).map((entry) => ["removed", ...entry]),
      ...Object.entries(hidden).map(([client, { value, at }]) => ["hidden", client, value, at]),
      ...Object.entries(aliases).map(([client, { value, at }]) => ["alias", client, value, at]),
    ]
      .map((entry) => JSON.stringify(entry))
      .sort();
  return isDeepStrictEqual(said(one), said(other));
}

function isBetter(publish: ShowcasePublish, known: ShowcasePublish): boolean {
  const hasPicture = Boolean(publish.thumbnailUrl);
  if (hasPicture !== Boolean(known.thumbnailUrl)) return hasPicture;
  return publish.publishedAt > known.publishedAt;
}

export function newestFirst(publishes: readonly ShowcasePublish[]): ShowcasePublish[] {
  const order = (a: string, b: string) => (a < b ? 1 : a > b ? -1 : 0);
  return [...publishes].sort((a, b) => order(a.publishedAt, b.publishedAt));
}

function newestOf(a: Record<string, string> = {}, b: Record<string, string> = {}): Record<string, string> {
  const merged = new Map(Object.entries(a));
  for (const [sum, at] of Object.entries(b)) if (at > (merged.get(sum) ?? "")) merged.set(sum, at);
  const newest = [...merged].sort(([, left], [, right]) => (left < right ? 1 : -1));
  return Object.fromEntries(newest.slice(0, MAX_REMOVED));
}

function newestSettings<T>(
  a: Record<string, TimedSetting<T>> = {},
  b: Record<string, TimedSetting<T>> = {},
): Record<string, TimedSetting<T>> {
  const merged = new Map(Object.entries(a));
  for (const [key, settled] of Object.entries(b)) {
    const known = merged.get(key);
    if (!known || settled.at > known.at) merged.set(key, settled);
  }
  return Object.fromEntries(merged);
}

export function hiddenClientsOf({ hidden = {} }: ShowcaseHistory): Set<string> {
  return new Set(Object.keys(hidden).filter((key) => hidden[key]?.value));
}

export function aliasesOf({ aliases = {} }: ShowcaseHistory): Record<string, string> {
  return Object.fromEntries(Object.entries(aliases).map(([slug, { value }]) => [slug, value]));
}
