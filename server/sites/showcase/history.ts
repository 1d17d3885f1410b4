import { createHash } from "node:crypto";
import { rename, rm } from "node:fs/promises";
import { isObject, ownEntries } from "../../../common/json.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { entryExists } from "../../lib/file-there.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import { readJsonFile, UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import {
  getOtherPublishHistoryPath,
  getPublishHistoryPath,
  getShowcaseAliasesPath,
  getShowcaseHiddenPath,
} from "../../store/paths.js";
import { folderMark } from "../updates/merge-shared-changes.js";
import {
  emptyHistory,
  LONG_AGO,
  MAX_SHOWCASE_PUBLISHES,
  readHistory,
  type ShowcaseHistory,
  type ShowcasePublish,
  type TimedSetting,
} from "./history-rules.js";

export type { ShowcaseHistory, ShowcasePublish } from "./history-rules.js";

/**
 * Switches to the history of the current organization, because the gallery is public and must never list what was
 * published for another one. The previous history is moved aside, and moved back when its organization is current
 * again.
 */
async function switchHistory(): Promise<void> {
  const { home, storage } = publishLocation();
  const path = getPublishHistoryPath();
  const known = home ? await readJsonFile<Partial<ShowcaseHistory>>(path) : null;
  if (!known?.home) return;
  if (storage && known.storage ? storage === known.storage : home === known.home) {
    // Older histories have only the address, which may change. Add the storage while the address still matches.
    if (storage && !known.storage)
      await updateJsonFile<ShowcaseHistory>(path, (current) =>
        current ? { ...current, storage } : UNCHANGED,
      );
    return;
  }
  await rename(path, getOtherPublishHistoryPath(known.storage ?? known.home));
  // Delete these older files, because the history that was just moved contains everything from them.
  for (const older of [getShowcaseAliasesPath(), getShowcaseHiddenPath()]) await rm(older, { force: true });
  for (const name of [storage, home]) {
    const own = name && getOtherPublishHistoryPath(name);
    if (own && (await entryExists(own))) return rename(own, path);
  }
}

/** Returns where the organization publishes: its address, and the storage behind it if that is known. */
function publishLocation(): Pick<ShowcaseHistory, "home" | "storage"> {
  const { designsPublicUrl: home, accountId, designsBucket } = cloudflareSettings({});
  return {
    ...(home && { home }),
    ...(home && accountId && designsBucket && { storage: `${accountId}/${designsBucket}` }),
  };
}

const switching = new KeyedQueue();
const ensureOwnHistory = () => switching.run("history", switchHistory);

/** Returns everything that this machine knows to be published. Empty if the file can't be read. */
export async function readShowcaseHistory(): Promise<ShowcaseHistory> {
  await ensureOwnHistory();
  return withOlderLists(readHistory(await readJsonFile(getPublishHistoryPath())) ?? emptyHistory());
}

/** Changes the history. Nothing else may write it. Throws if the file is damaged, instead of replacing it. */
export async function changeShowcaseHistory(
  change: (history: ShowcaseHistory) => ShowcaseHistory,
): Promise<ShowcaseHistory> {
  await ensureOwnHistory();
  const { value } = await updateJsonFile<ShowcaseHistory>(getPublishHistoryPath(), async (current) => {
    const known = await withOlderLists(readHistory(current) ?? emptyHistory());
    const next = withoutRemoved(change(known));
    const { home = current?.home, storage = current?.storage } = publishLocation();
    return {
      ...next,
      ...(home && { home }),
      ...(storage && { storage }),
      updatedAt: new Date().toISOString(),
      publishes: next.publishes.slice(0, MAX_SHOWCASE_PUBLISHES),
    };
  });
  return value ?? emptyHistory();
}

/**
 * Adds names and hidden clients from the separate files of older versions. Those have no times, so newer settings
 * replace them.
 */
async function withOlderLists(history: ShowcaseHistory): Promise<ShowcaseHistory> {
  const [names, keys] = await Promise.all([
    readJsonFile<unknown>(getShowcaseAliasesPath()),
    readJsonFile<unknown>(getShowcaseHiddenPath()),
  ]);
  const settled = <T>(entries: [string, T][]): Record<string, TimedSetting<T>> =>
    Object.fromEntries(entries.map(([key, value]) => [key.toLowerCase(), { value, at: LONG_AGO }]));
  const aliases = ownEntries(names).flatMap(([slug, name]): [string, string][] =>
    typeof name === "string" ? [[slug, name]] : [],
  );
  const hidden = Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
  if (!isObject(names) && hidden.length === 0) return history;
  return {
    ...history,
    aliases: { ...settled(aliases), ...history.aliases },
    hidden: { ...settled(hidden.map((key): [string, boolean] => [key, true])), ...history.hidden },
  };
}

export function removalKey(url: string): string {
  return createHash("sha256").update(withoutTrailingSlashes(url)).digest("hex");
}

/** Leaves out removed previews, unless they have been published again since. */
export function withoutRemoved(history: ShowcaseHistory): ShowcaseHistory {
  const { publishes, removed = {} } = history;
  const isRemoved = ({ url, publishedAt }: ShowcasePublish) =>
    (removed[removalKey(url)] ?? "") >= publishedAt;
  return { ...history, publishes: withoutPublishes(publishes, isRemoved) };
}

/**
 * Removes publishes. If one of them updated a site, the version that it continued from still belongs to that site, and
 * gets the site's id.
 */
export function withoutPublishes(
  publishes: readonly ShowcasePublish[],
  isGone: (publish: ShowcasePublish) => boolean,
): ShowcasePublish[] {
  const gone = publishes.filter(isGone);
  return publishes.flatMap((publish) => {
    if (gone.includes(publish)) return [];
    const { cardId, projectSlug } = publish;
    const update = gone.find(
      (other) =>
        cardId &&
        other.goesOnFrom === folderMark(cardId) &&
        other.siteId &&
        other.projectSlug === projectSlug,
    );
    return update ? { ...publish, siteId: update.siteId } : publish;
  });
}
