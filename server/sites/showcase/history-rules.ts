import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { isObject } from "../../../common/json.js";

export const showcasePublishSchema = z.looseObject({
  url: z.string(),
  /** The client of a design, else the project. */
  projectSlug: z.string(),
  projectName: z.string(),
  cardId: z.string().optional(),
  cardTitle: z.string().optional(),
  /** The site that it updates. */
  siteId: z.string().optional(),
  /** The card whose pages were that site until then, by the end of their folder. */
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

/** Something that was settled, and when: of two machines the one that spoke last is right. */
export interface Settled<T> {
  value: T;
  at: string;
}

export interface ShowcaseHistory {
  updatedAt: string;
  /** In the file alone: where the organization whose list it is publishes. */
  home?: string;
  /** In the file alone: the storage behind that address, which stays when the organization takes another one. */
  storage?: string;
  /** Newest first. */
  publishes: ShowcasePublish[];
  /** When a preview was removed, by the sum of its address: everybody can read the shared copy. */
  removed?: Record<string, string>;
  /** By client. */
  hidden?: Record<string, Settled<boolean>>;
  /** The name that a client goes under. */
  aliases?: Record<string, Settled<string>>;
}

export const MAX_SHOWCASE_PUBLISHES = 500;
/** Longer than any list of publishes that may still hold them. */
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

/** Null for what is no history. Of the shared copy, single entries may be anybody's. */
export function readHistory(value: unknown): ShowcaseHistory | null {
  if (!isObject(value) || !Array.isArray(value.publishes)) return null;
  const publishes = value.publishes.flatMap((entry) => showcasePublishSchema.safeParse(entry).data ?? []);
  const updatedAt = typeof value.updatedAt === "string" ? value.updatedAt : LONG_AGO;
  return { updatedAt, publishes, ...partsSchema.parse(value) };
}

/** What two machines know together. */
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
    hidden: lastWords(local.hidden, remote.hidden),
    aliases: lastWords(local.aliases, remote.aliases),
  };
}

/** Whether two say the same, in whatever order. */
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

function lastWords<T>(
  a: Record<string, Settled<T>> = {},
  b: Record<string, Settled<T>> = {},
): Record<string, Settled<T>> {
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
