import type { CardDesign } from "../../../common/designs/card-design.js";
import type { GeoResult } from "../../../common/designs/geo.js";
import { LIVE_SITE_CODE } from "../../../common/designs/sync-failure.js";
import type { AgentsContext } from "../../agents/context.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { errorMessage, logFailure, logWarning } from "../../lib/log.js";
import type { CardChanges } from "../../store/board/board-store.js";
import { tokenOwner } from "../../store/cloud/token-owner.js";
import type { CloudAccess } from "../../store/context.js";
import type { PushedDesign } from "../repo/push-design.js";
import { dnaRepo } from "../repo/repo-name.js";
import { clientName as nameOfSlug, showcaseClients } from "../showcase/clients.js";
import { changeShowcaseHistory } from "../showcase/history.js";
import type { ShowcaseHistory, ShowcasePublish } from "../showcase/history-rules.js";
import { GalleryUnread } from "../showcase/shared-history.js";
import { rebuildShowcase, sharesShowcase, withPublish } from "../showcase/showcase.js";
import { captureShowcaseThumbnail, thumbnailKey } from "../showcase/thumbnail.js";
import { recordUpload, type SitePublish, settleSitePublish } from "../updates/site-publish.js";
import { designUploadAdvice, type ShowcaseOutcome, showcaseOffNotice } from "./showcase-outcome.js";

/** A version whose pages are online. */
export interface LiveVersion {
  url: string;
  version: number;
  publishedAt: string;
  /** The client that the version was published for; undefined if there is none. */
  clientSlug: string | undefined;
  /** If undefined, the client keeps the name that the gallery has. */
  clientName?: string;
  author?: string;
  brain: CloudAccess;
}

/** A design whose pages are online, in the shared repository, or both. */
export interface SettledDesign {
  site: SitePublish;
  push: PushedDesign | null;
  design: Pick<CardDesign, "client" | "title">;
}

/** Runs a step that follows once a version is live. A failure is only logged, so that the other steps still run. */
export function attempt<T>(tag: string, failure: string, task: () => Promise<T>): Promise<T | undefined> {
  return task().catch((error: unknown) => {
    logFailure(tag, failure, error);
    return undefined;
  });
}

/**
 * Updates the design's card and the list of sites. This must be the last step whenever a design is published or added
 * to the shared repository. Returns a notice for the user if the client's site still has its old version; otherwise
 * null. Never throws, because the version is already live.
 */
export async function settleDesign(
  ctx: AgentsContext,
  { site, push, design }: SettledDesign,
  changes: CardChanges = {},
): Promise<string | null> {
  const { slug, card } = site;
  await attempt("publish", `${card.id} doesn't know what it has published`, () => recordUpload(site, push));
  await attempt("publish", `${card.id} doesn't know of its newest version`, async () => {
    const board = await ctx.getBoardManager(slug);
    await board.updateCard(card.id, { ...site.own, ...changes, ...repoFields(site, push, design) });
  });
  const alert = await attempt(
    "deployed-sites",
    "the design is published and pushed, but the registry was not updated",
    () => settleSitePublish(ctx, site, push, { title: design.title, clientSlug: design.client }),
  );
  return alert ?? null;
}

/** Returns what the card has to remember about the push to the shared repository. */
function repoFields(
  { isLive, isFromStudio }: SitePublish,
  push: PushedDesign | null,
  { client, title }: SettledDesign["design"],
): CardChanges {
  // A publish from the studio changes none of these fields, because the card's own last version may still have to be
  // pushed.
  if (!push || isFromStudio) return {};
  const repo = dnaRepo();
  const known: CardChanges = {
    dnaSyncClientSlug: client,
    dnaSyncTitle: title,
    // Set even if the push failed. Otherwise a later attempt could push the design to another organization's
    // repository.
    ...(repo && { dnaRepoUrl: `https://${ENDPOINTS.githubHost}/${repo}` }),
  };
  if (push.pushed) return { ...known, dnaRepoPath: push.repoPath, dnaSyncFailure: null };
  const reason = push.reason ?? "";
  logWarning("dna-git", `design not pushed: ${reason}`);
  const code = isLive ? LIVE_SITE_CODE : (push.code ?? "git-failed");
  return { ...known, dnaSyncFailure: { code, reason, at: new Date().toISOString() } };
}

/** Returns the fields that record a live version on its card. */
export function versionFields({
  url,
  version,
  publishedAt,
  clientSlug,
}: Omit<LiveVersion, "brain">): CardChanges {
  return {
    previewUrl: url,
    previewVersion: version,
    previewPublishedAt: publishedAt,
    ...(clientSlug && { previewClientSlug: clientSlug }),
  };
}

interface ListedVersion extends LiveVersion {
  cardId: string;
  title: string;
  siteId?: string | undefined;
  goesOnFrom?: string | undefined;
  /** The version is listed under this project if it has no client. */
  project: { slug: string; name: string };
}

/**
 * Adds a version to the gallery. If the gallery is switched off on this machine, only adds the version to this
 * machine's own history. Errors become part of the result.
 */
export async function listInShowcase(
  ctx: AgentsContext,
  listed: ListedVersion,
  geo: Promise<GeoResult | null> = Promise.resolve(null),
): Promise<ShowcaseOutcome> {
  const isOn = ctx.config.showcase?.enabled === true;
  const isShared = sharesShowcase(ctx.config);
  const outcome = { syncEnabled: isShared, remoteFetchAttempted: isShared };
  const none = { ...outcome, remoteFetchSucceeded: false, remoteEntries: 0 };
  try {
    const entry = await entryOf(ctx, listed, geo, isOn);
    const list = (history: ShowcaseHistory) => withPublish(history, withClientName(history, entry, listed));
    if (!isOn) {
      await changeShowcaseHistory(list);
      return { ...none, showcaseDisabled: showcaseOffNotice() };
    }
    const { url, received } = await rebuildShowcase(ctx, list);
    return {
      ...outcome,
      showcaseUrl: url,
      // An organization that has published nothing yet has no gallery to read, which is no failure.
      remoteFetchSucceeded: isShared,
      remoteEntries: received,
    };
  } catch (error) {
    const failure = errorMessage(error);
    logFailure("showcase", `${listed.url} is not listed`, error);
    const showcaseHint =
      error instanceof GalleryUnread
        ? "The next publish lists this design, too."
        : designUploadAdvice(failure);
    return { ...none, showcaseError: failure, showcaseHint };
  }
}

/**
 * Adds the client's name to an entry. Makes it from the slug only if no other name is known, because slugs have only
 * the letters a to z.
 */
function withClientName(
  history: ShowcaseHistory,
  entry: ShowcasePublish,
  { clientSlug, clientName }: ListedVersion,
): ShowcasePublish {
  if (!clientSlug) return entry;
  const known = showcaseClients(history).find(({ slug }) => slug === clientSlug);
  return { ...entry, projectName: clientName || known?.name || nameOfSlug(clientSlug) };
}

async function entryOf(
  ctx: AgentsContext,
  listed: ListedVersion,
  geo: Promise<GeoResult | null>,
  isPictured: boolean,
): Promise<ShowcasePublish> {
  const { clientSlug, project, cardId, title, siteId, goesOnFrom, url, version, publishedAt, brain } = listed;
  const cloud = ctx.getCloudConfig();
  const projectSlug = clientSlug ?? project.slug;
  const key = thumbnailKey(projectSlug, version);
  const [thumbnailUrl, score, author] = await Promise.all([
    isPictured ? captureShowcaseThumbnail({ brain, previewUrl: url, key, expect: title }) : null,
    geo.catch(() => null),
    listed.author || (cloud && tokenOwner(cloud).then((owner) => owner?.name)),
  ]);
  return {
    projectSlug,
    projectName: project.name,
    cardId,
    cardTitle: title,
    ...(siteId && { siteId }),
    ...(goesOnFrom && { goesOnFrom }),
    url,
    version,
    publishedAt,
    type: clientSlug ? "dna" : "site",
    ...(author && { author }),
    ...(thumbnailUrl && { thumbnailUrl }),
    ...(score && { geoGrade: score.grade, geoScore: score.score }),
  };
}
