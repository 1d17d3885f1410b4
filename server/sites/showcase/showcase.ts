import { withoutMark } from "../../../common/designs/slugs.js";
import { ownValue } from "../../../common/json.js";
import { withoutEnd } from "../../../common/without-end.js";
import { changedElsewhere } from "../../lib/edits/merge-edits.js";
import { isFresh } from "../../lib/fresh.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { orgReviewBaseUrl } from "../../store/cloud/feature-gates.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import type { StoreContext } from "../../store/context.js";
import { requirePublishBrain } from "../publish/publish-brain.js";
import { folderMark } from "../updates/merge-shared-changes.js";
import { partsOfOwnHost, showcaseAliasKey, showcaseClientOf, showcaseClients } from "./clients.js";
import { renderPreviewsGallery } from "./gallery.js";
import { galleryCheck } from "./gallery-check.js";
import {
  changeShowcaseHistory,
  readShowcaseHistory,
  removalKey,
  withoutPublishes,
  withoutRemoved,
} from "./history.js";
import {
  aliasesOf,
  hiddenClientsOf,
  isSameHistory,
  mergeShowcaseHistory,
  newestFirst,
  type ShowcaseHistory,
  type ShowcasePublish,
  type TimedSetting,
} from "./history-rules.js";
import { fetchSharedHistory, GalleryUnread, readSharedHistory } from "./shared-history.js";
import { uploadShowcase } from "./upload-showcase.js";

type Context = Pick<StoreContext, "config">;

/** A client for whom designs have been published. */
export interface ShowcaseClient {
  slug: string;
  name: string;
  /** The name under which the client is listed instead of its own. Null if there is none. */
  canonical: string | null;
  key: string;
  hidden: boolean;
}

/** The newest version of a published design. */
export interface PublishedDesign {
  /** The slug and name of the design's client. */
  slug: string;
  name: string;
  title?: string;
  url: string;
  version: number;
  publishedAt: string;
  cardId?: string;
  /** The cards of older versions that this one replaces. */
  formerCardIds: string[];
}

export interface ShowcaseRebuild {
  url: string;
  history: ShowcaseHistory;
  /** How many previews this machine has only learned of now, because others have published them since. */
  received: number;
}

export function sharesShowcase({ showcase }: Context["config"]): boolean {
  return showcase?.enabled === true && showcase.crossMachineSync === true;
}

/** How many times a rebuild checks the gallery after its upload, in case others upload at the same moment. */
const MAX_RECHECKS = 2;

/**
 * Rebuilds the gallery and uploads it, with a change if one is given. If the team's gallery can't be read, this keeps
 * the change on this machine and throws. The next rebuild then includes it.
 */
export async function rebuildShowcase(
  ctx: Context,
  change: (history: ShowcaseHistory) => ShowcaseHistory = (history) => history,
): Promise<ShowcaseRebuild> {
  const isShared = sharesShowcase(ctx.config);
  const shared = isShared
    ? await readSharedHistory(ctx.config).catch(async (error: unknown) => {
        await changeShowcaseHistory(change);
        throw error;
      })
    : null;
  let received = 0;
  let history = await changeShowcaseHistory((local) => {
    if (!shared) return change(local);
    const known = new Set(local.publishes.map(({ url }) => url));
    received = shared.publishes.filter(({ url }) => !known.has(url)).length;
    return change(mergeShowcaseHistory(local, shared));
  });
  for (let rechecksLeft = isShared ? MAX_RECHECKS : 0; ; rechecksLeft -= 1) {
    const { url } = await uploadGallery(ctx, history);
    // Read the list again, because two machines that upload at the same moment lack each other's changes.
    const now = rechecksLeft > 0 ? await fetchSharedHistory(ctx.config) : null;
    if (!now || isSameHistory(now, history)) return { url, history, received };
    // Upload again even if the list is complete, because the last page to be uploaded may have been the older one.
    history = await changeShowcaseHistory((local) => mergeShowcaseHistory(local, now));
  }
}

/**
 * Checks the gallery again some seconds after an upload, because another machine may have replaced it with a list that
 * it had read before this machine's change.
 */
export async function keepGallery(ctx: Context): Promise<void> {
  if (!galleryCheck.isDue || !sharesShowcase(ctx.config)) return;
  const { uploaded } = galleryCheck;
  galleryCheck.isDue = false;
  const shared = await readSharedHistory(ctx.config).catch(() => {
    // The gallery can't be read, so the check is still due.
    galleryCheck.isDue = true;
    return null;
  });
  if (!shared) return;
  const known = withoutRemoved(mergeShowcaseHistory(await readShowcaseHistory(), shared));
  // The list and the page are separate files. If another machine has uploaded the list, the page may still be ours and
  // show a client who has been hidden since.
  const isPageOfList = uploaded !== null && isSameHistory(uploaded, shared);
  if (!isPageOfList || !isSameHistory(known, shared)) await rebuildShowcase(ctx);
}

async function uploadGallery(ctx: Context, history: ShowcaseHistory): Promise<{ url: string }> {
  const { config } = ctx;
  const { designsPublicUrl, designsBucket } = cloudflareSettings(config);
  const reviewBaseUrl = orgReviewBaseUrl(config);
  const html = renderPreviewsGallery(history, {
    title: config.showcase?.title || "Preview Showcase",
    aliases: aliasesOf(history),
    hidden: hiddenClientsOf(history),
    ...(reviewBaseUrl && { reviewBaseUrl }),
  });
  Object.assign(galleryCheck, { isDue: sharesShowcase(config), uploaded: history });
  return uploadShowcase({
    html,
    ...(sharesShowcase(config) && { history }),
    ...(config.showcase?.publicUrl && { publicUrl: config.showcase.publicUrl }),
    r2BaseUrl: designsPublicUrl,
    r2Bucket: designsBucket,
    ...requirePublishBrain(ctx),
  });
}

/** Adds a publish. Replaces one with the same address. */
export function withPublish(history: ShowcaseHistory, publish: ShowcasePublish): ShowcaseHistory {
  const key = removalKey(publish.url);
  const others = history.publishes.filter(({ url }) => removalKey(url) !== key);
  return { ...history, publishes: newestFirst([publish, ...others]) };
}

export interface ShowcaseEntry {
  url: string;
  version?: number;
  name?: string;
  type?: "dna" | "site";
  thumbnailUrl?: string;
}

/** Adds any page to the gallery by its address, for example one that wasn't published from a card. */
export async function addToShowcase(
  ctx: Context,
  entry: ShowcaseEntry,
): Promise<{ url: string; added: string; slug: string; version: number }> {
  const added = withoutEnd(entry.url, "/");
  const own = partsOfOwnHost(added);
  const projectSlug = own?.slug ?? "manual";
  const version = entry.version ?? own?.version ?? 1;
  const publish: ShowcasePublish = {
    projectSlug,
    projectName: entry.name || projectSlug,
    version,
    url: added,
    publishedAt: new Date().toISOString(),
    type: entry.type ?? "dna",
    ...(entry.thumbnailUrl && { thumbnailUrl: entry.thumbnailUrl }),
  };
  const { url } = await rebuildShowcase(ctx, (history) => withPublish(history, publish));
  return { url, added, slug: projectSlug, version };
}

/** Removes previews from the gallery on all machines. They only come back if they are published again. */
export async function removeFromShowcase(
  ctx: Context,
  urls: readonly string[],
): Promise<{ url: string; removed: number }> {
  const keys = new Set(urls.map(removalKey));
  const at = new Date().toISOString();
  let removed = 0;
  const { url } = await rebuildShowcase(ctx, (history) => {
    const left = withoutPublishes(history.publishes, ({ url }) => keys.has(removalKey(url)));
    removed = history.publishes.length - left.length;
    const sums = Object.fromEntries([...keys].map((key) => [key, at]));
    return { ...history, publishes: left, removed: { ...history.removed, ...sums } };
  });
  return { url, removed };
}

/** Hides a client in the gallery, or shows it again. The public page changes with the next rebuild. */
export async function setShowcaseClientHidden(key: string, isHidden: boolean): Promise<void> {
  const name = key.trim().toLowerCase();
  if (!name) return;
  const settled: TimedSetting<boolean> = { value: isHidden, at: new Date().toISOString() };
  await changeShowcaseHistory((history) => ({ ...history, hidden: { ...history.hidden, [name]: settled } }));
}

type ClientNames = Readonly<Record<string, string>>;

/**
 * Lists clients under other names. `began` has the names that they had when the user started editing. Throws if a
 * colleague has renamed one of them since.
 */
export async function addShowcaseAliases(aliases: ClientNames, began?: ClientNames): Promise<void> {
  const at = new Date().toISOString();
  const filled = Object.entries(aliases)
    .map(([slug, name]) => [slug.trim().toLowerCase(), name.trim()] as const)
    .filter(([slug, name]) => slug && name)
    .map(([slug, value]) => [slug, { value, at }]);
  await changeShowcaseHistory((history) => {
    if (began) refuseChangedNames(clientsOf(history), aliases, began);
    const named = { ...history, aliases: { ...history.aliases, ...Object.fromEntries(filled) } };
    const hidden = namesThatStayHidden(clientsOf(history), clientsOf(named));
    const settled = hidden.map((key): [string, TimedSetting<boolean>] => [key, { value: true, at }]);
    return { ...named, hidden: { ...history.hidden, ...Object.fromEntries(settled) } };
  });
}

/**
 * Returns the names that must be hidden, because a hidden client must not appear in the public gallery under its new
 * name. If other clients are already shown under that name, it stays visible.
 */
function namesThatStayHidden(before: readonly ShowcaseClient[], after: readonly ShowcaseClient[]): string[] {
  const wasHidden = new Set(before.filter(({ hidden }) => hidden).map(({ slug }) => slug));
  const shown = new Set(before.filter(({ hidden }) => !hidden).map(({ key }) => key));
  return after
    .filter(({ slug, key, hidden }) => wasHidden.has(slug) && !hidden && !shown.has(key))
    .map(({ key }) => key);
}

/** Throws if another machine has renamed a client meanwhile. */
function refuseChangedNames(clients: readonly ShowcaseClient[], aliases: ClientNames, began: ClientNames) {
  const changed = clients.filter(({ slug, name, canonical }) => {
    const [sent, before, now] = [ownValue(aliases, slug), ownValue(began, slug), canonical || name];
    return sent !== undefined && before !== undefined && now !== before && now !== sent.trim();
  });
  if (changed.length > 0) throw changedElsewhere(changed.map(({ slug }) => slug));
}

/**
 * Merges what colleagues have published into this machine's own history and saves it, because renaming or hiding a
 * client must work with the same list that the dialog shows.
 */
async function mergeFromGallery({ config }: Context): Promise<void> {
  const shared = sharesShowcase(config) ? await readSharedHistory(config) : null;
  if (!shared) return;
  const known = await readShowcaseHistory();
  if (isSameHistory(withoutRemoved(mergeShowcaseHistory(known, shared)), known)) return;
  await changeShowcaseHistory((local) => mergeShowcaseHistory(local, shared));
}

/**
 * How long the clients from the gallery count as current. This also applies if the gallery could not be read, otherwise
 * each dialog that lists clients would wait for it again.
 */
const REFRESH_AFTER_MS = 60_000;
let lastRefresh: { at: number; home: string | undefined; end: Promise<void> } | null = null;

function refreshHistory(ctx: Context): Promise<void> {
  const home = cloudflareSettings(ctx.config).designsPublicUrl;
  if (!lastRefresh || lastRefresh.home !== home || !isFresh(lastRefresh.at, REFRESH_AFTER_MS)) {
    const end = mergeFromGallery(ctx).catch((error: unknown) => {
      logFailure("showcase", "the clients of colleagues may be missing", error);
    });
    lastRefresh = { at: Date.now(), home, end };
  }
  return lastRefresh.end;
}

/**
 * Returns all clients that the team has published for. If the gallery can't be read, returns only those that this
 * machine knows.
 */
export async function listShowcaseSlugs(ctx: Context): Promise<ShowcaseClient[]> {
  await refreshHistory(ctx);
  return clientsOf(await readShowcaseHistory());
}

function clientsOf(history: ShowcaseHistory): ShowcaseClient[] {
  const [aliases, hidden] = [aliasesOf(history), hiddenClientsOf(history)];
  return showcaseClients(history).map((client) => {
    const { key, name } = showcaseAliasKey(client, aliases);
    const hasAlias = Object.hasOwn(aliases, client.slug);
    return { ...client, canonical: hasAlias ? name : null, key, hidden: hidden.has(key) };
  });
}

/**
 * Returns the newest version of each design, sorted by client and then by date. Throws if the gallery can't be read,
 * because these versions go onto live sites and an old one would do harm.
 */
export async function listDnas(ctx: Context): Promise<PublishedDesign[]> {
  await mergeFromGallery(ctx).catch((error: unknown) => {
    if (!(error instanceof GalleryUnread)) throw error;
    throw new RpcError(
      "BAD_GATEWAY",
      "The team's gallery, which has the newest versions, could not be read.",
    );
  });
  const history = await readShowcaseHistory();
  const aliases = aliasesOf(history);
  const names = new Map<string, string>();
  const newest: PublishedDesign[] = [];
  const newestOf = new Map<string, PublishedDesign>();
  for (const publish of newestFirst(history.publishes)) {
    const client = showcaseAliasKey(showcaseClientOf(publish), aliases);
    const { url, version, publishedAt, cardId, cardTitle, siteId, goesOnFrom } = publish;
    if (publish.type === "site") continue;
    // Also match designs by their site, because each update of a site has its own card. Include the client, because
    // another client's version must not replace this one.
    const ofClient = (...marks: (string | undefined)[]) =>
      marks.flatMap((mark) => (mark ? `${client.key} ${mark}` : []));
    // Older entries don't say to which design they belong, so all those of a client count as one design.
    const own = cardId ? [`card ${cardId}`, ...ofClient(folderMark(cardId), siteId)] : [client.key];
    const name = names.get(client.key) ?? client.name;
    const title = withoutMark(cardTitle ?? "");
    const newer = own.flatMap((mark) => newestOf.get(mark) ?? [])[0];
    const design: PublishedDesign = newer ?? {
      slug: client.key,
      name,
      url,
      version,
      publishedAt,
      ...(title && { title }),
      ...(cardId && { cardId }),
      formerCardIds: [],
    };
    for (const mark of [...own, ...ofClient(goesOnFrom)]) newestOf.set(mark, newestOf.get(mark) ?? design);
    if (newer) {
      if (cardId && !newer.formerCardIds.includes(cardId)) newer.formerCardIds.push(cardId);
      continue;
    }
    names.set(client.key, name);
    newest.push(design);
  }
  return newest.sort((a, b) => a.name.localeCompare(b.name));
}
