import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { designVersionUrl } from "../../../common/designs/object-key.js";
import { designSlugify } from "../../../common/designs/slugs.js";
import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import { readJsonFile, updateJsonFile } from "../../store/json-file.js";
import { getDesignRepoDir, getPreviewCounterPath } from "../../store/paths.js";
import { readDesignAt } from "../repo/repo-designs.js";
import { nextShowcaseVersion } from "../showcase/clients.js";
import { readShowcaseHistory } from "../showcase/history.js";
import { fetchSharedHistory } from "../showcase/shared-history.js";

type Context = Pick<AgentsContext, "config" | "registry" | "getBoardManager">;

/** A version number that is reserved for one publish until it is released. */
export interface TakenVersion {
  version: number;
  release(): void;
}

interface PreviewCounter {
  nextVersion: number;
  lastPublishedAt?: string;
}

const MAX_PROBES = 20;
const PROBE_LIMIT_MS = 5_000;

/** The version numbers that are reserved right now, by slug. */
const taken = new Map<string, Set<number>>();

/** Reserves the next version number for a publish. `highest` is the highest number that the caller knows of. */
export async function takeVersion(ctx: Context, slug: string, highest = 0): Promise<TakenVersion> {
  const known = Math.max(await nextKnownVersion(ctx, slug), highest + 1);
  const numbers = taken.get(slug) ?? new Set();
  taken.set(slug, numbers);
  const first = Math.max(known, ...[...numbers].map((number) => number + 1));
  // Reserve the number before checking its address, otherwise two publishes could get the same one.
  const held = new Set<number>([first]);
  numbers.add(first);
  const release = () => {
    for (const number of held) numbers.delete(number);
  };
  try {
    const version = await firstFreeVersion(ctx, slug, first, (number) => {
      if (numbers.has(number)) return false;
      numbers.add(number);
      held.add(number);
      return true;
    });
    await countPreview(ctx, slug, version);
    return { version, release };
  } catch (error) {
    release();
    throw error;
  }
}

/**
 * Returns one more than the highest known version. Reads all lists, because each may lack some versions. Doesn't check
 * whether the address is free.
 */
export async function nextKnownVersion(ctx: Context, slug: string): Promise<number> {
  const [local, shared, ofCards, ofRepo, ofProject] = await Promise.all([
    readShowcaseHistory(),
    fetchSharedHistory(ctx.config),
    versionsOfCards(ctx, slug),
    versionsInRepo(slug),
    readPreviewCounter(ctx, slug),
  ]);
  const highest = [...ofCards, ...ofRepo].reduce((most, version) => Math.max(most, version), 0);
  return Math.max(nextShowcaseVersion(slug, [local, shared]), highest + 1, ofProject);
}

/**
 * Returns the first version with no page at its address. An existing page means that the version was published, even if
 * no list has it any more.
 */
async function firstFreeVersion(
  { config }: Context,
  slug: string,
  first: number,
  hold: (version: number) => boolean,
): Promise<number> {
  const publicUrl = cloudflareSettings(config).designsPublicUrl;
  if (!publicUrl) return first;
  let probes = 0;
  for (let version = first; probes < MAX_PROBES; version += 1) {
    if (version !== first && !hold(version)) continue;
    const status = await statusOf(designVersionUrl(publicUrl, slug, version));
    if (status === 404 || status === null) return version;
    probes += 1;
  }
  // The host seems to answer at every address, so its answers don't show which versions exist.
  return first;
}

/**
 * Returns the HTTP status; null if there is no answer. Each request has a different address, because a cache would
 * remember that there was nothing.
 */
async function statusOf(url: string): Promise<number | null> {
  try {
    const response = await fetch(`${url}?t=${Date.now()}`, { signal: AbortSignal.timeout(PROBE_LIMIT_MS) });
    await response.body?.cancel();
    return response.status;
  } catch {
    return null;
  }
}

async function versionsOfCards(ctx: Context, slug: string): Promise<number[]> {
  const projects = await ctx.registry.listWithSlugs().catch(() => []);
  const versions = await Promise.all(
    projects.map(async (project) => {
      // If a board can't be read, use only the other lists.
      const cards = await ctx
        .getBoardManager(project.slug)
        .then((board) => board.getCards())
        .catch(() => []);
      return cards.flatMap(({ previewVersion, previewClientSlug }) =>
        previewVersion && (previewClientSlug || project.slug) === slug ? [previewVersion] : [],
      );
    }),
  );
  return versions.flat();
}

async function versionsInRepo(slug: string): Promise<number[]> {
  const client = `clients/${designSlugify(slug)}`;
  const designs = await readdir(join(getDesignRepoDir(), client)).catch(() => []);
  const records = await Promise.all(
    designs.map((name) => readDesignAt(getDesignRepoDir(), `${client}/${name}`)),
  );
  return records.flatMap((record) => record?.version ?? []);
}

async function counterPath({ registry }: Context, slug: string): Promise<string | null> {
  const project = await registry.get(slug).catch(() => null);
  return project ? getPreviewCounterPath(slug) : null;
}

/**
 * Returns the next version of a project that publishes under its own name. Those versions are counted in a separate
 * file.
 */
async function readPreviewCounter(ctx: Context, slug: string): Promise<number> {
  const path = await counterPath(ctx, slug);
  const counter = path && (await readJsonFile<Partial<PreviewCounter>>(path));
  const next = counter ? counter.nextVersion : undefined;
  return typeof next === "number" && next >= 1 ? next : 1;
}

async function countPreview(ctx: Context, slug: string, version: number): Promise<void> {
  const path = await counterPath(ctx, slug);
  if (!path) return;
  const counter = { nextVersion: version + 1, lastPublishedAt: new Date().toISOString() };
  await updateJsonFile<PreviewCounter>(path, () => counter).catch((error: unknown) => {
    logFailure("publish", `the previews of ${slug} are not counted`, error);
  });
}
