import { readFile } from "node:fs/promises";
import { parseDnaCombination } from "../../../common/designs/dna-combination.js";
import type { GeoResult } from "../../../common/designs/geo.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { AgentsContext } from "../../agents/context.js";
import { tokenOwner } from "../../agents/session/primary-stamp.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import { composeClientEmail } from "../notify/client-emails.js";
import { findDesignDnaFile } from "../repo/dna-files.js";
import type { PushedDesign } from "../repo/push-design.js";
import { registerReviewDesign } from "../reviews/review-design.js";
import { clientName } from "../showcase/clients.js";
import { changeShowcaseHistory } from "../showcase/history.js";
import type { ShowcasePublish } from "../showcase/history-rules.js";
import { rebuildShowcase, sharesShowcase, withPublish } from "../showcase/showcase.js";
import { captureShowcaseThumbnail, thumbnailKey } from "../showcase/thumbnail.js";
import { type SitePublish, settleSitePublish } from "../updates/site-publish.js";
import { designUploadAdvice, type ShowcaseOutcome, showcaseOffNotice } from "./showcase-outcome.js";

/** A version that is live. */
export interface PublishedVersion {
  site: SitePublish;
  /** The project. */
  slug: string;
  project: ProjectMeta;
  /** As it was before. */
  card: Readonly<Card>;
  title: string;
  /** The client it was published for, if any. */
  clientSlug: string | undefined;
  /** The client that the shared repository files it under. */
  repoClient: string;
  url: string;
  version: number;
  publishedAt: string;
  isReplaced: boolean;
  /** What the same client had of it before. */
  older?: { version: number; url: string | null };
  sourceDir: string;
  push: PushedDesign | null;
  brain: CloudAccess;
  author: string | undefined;
  /** Empty makes a protected design public. */
  reviewPassword: string | undefined;
}

/** Tells everybody who has to know. The version is live: whatever fails here is logged, or told, and takes nothing back. */
export async function afterPublish(
  ctx: AgentsContext,
  published: PublishedVersion,
  geo: Promise<GeoResult | null>,
): Promise<ShowcaseOutcome & { siteAlert: string | null }> {
  const { site, push, title, repoClient } = published;
  const attempt = <T>(tag: string, failure: string, task: () => Promise<T>) =>
    task().catch((error: unknown) => logFailure(tag, failure, error));
  const [outcome, siteAlert] = await Promise.all([
    listInShowcase(ctx, published, geo),
    attempt("deployed-sites", "the design is published and pushed, but the registry was not updated", () =>
      settleSitePublish(ctx, site, push, { title, clientSlug: repoClient }),
    ),
    attempt("dna-combinations", "record failed", () => recordCombination(ctx, published)),
    attempt("reviews", `review_designs upsert error for ${published.clientSlug}`, () =>
      openReview(ctx, published),
    ),
    attempt("notify", "could not queue a client notification", () => tellClient(ctx, published)),
  ]);
  return { ...outcome, siteAlert: siteAlert ?? null };
}

async function recordCombination(
  ctx: AgentsContext,
  { sourceDir, repoClient: clientSlug }: PublishedVersion,
): Promise<void> {
  const file = ctx.getCloudConfig() && (await findDesignDnaFile(sourceDir));
  if (!file) return;
  const { hash: combinationHash, selections } = parseDnaCombination(await readFile(file, "utf8"));
  if (!combinationHash && selections.length === 0) return;
  const json = { combinationHash, selections, clientSlug };
  await askCloud(requireCloud(ctx), "/api/dna-combinations", NOTHING, { method: "POST", json });
}

async function openReview(ctx: AgentsContext, published: PublishedVersion): Promise<void> {
  const { clientSlug, slug: projectSlug, card, reviewPassword } = published;
  const cloud = ctx.getCloudConfig();
  if (!clientSlug || !cloud) return;
  await registerReviewDesign(cloud, clientSlug, { projectSlug, cardId: card.id, reviewPassword });
}

async function tellClient(ctx: AgentsContext, published: PublishedVersion): Promise<void> {
  const { clientSlug, isReplaced, older, card, version, url, title, slug } = published;
  if (!clientSlug || isReplaced || !ctx.getCloudConfig()) return;
  await composeClientEmail(ctx, {
    ...{ clientSlug, projectSlug: slug, designCardId: card.id, designName: title },
    ...{ toVersion: version, newUrl: url },
    fromVersion: older?.version ?? null,
    oldUrl: older?.url ?? null,
  });
}

async function listInShowcase(
  ctx: AgentsContext,
  published: PublishedVersion,
  geo: Promise<GeoResult | null>,
): Promise<ShowcaseOutcome> {
  const isOn = ctx.config.showcase?.enabled === true;
  const isShared = sharesShowcase(ctx.config);
  const outcome = { syncEnabled: isShared, remoteFetchAttempted: isShared };
  const none = { ...outcome, remoteFetchSucceeded: false, remoteEntries: 0 };
  try {
    const entry = await entryOf(ctx, published, geo, isOn);
    if (!isOn) {
      await changeShowcaseHistory((history) => withPublish(history, entry));
      return { ...none, showcaseDisabled: showcaseOffNotice() };
    }
    const { url, shared } = await rebuildShowcase(ctx, (history) => withPublish(history, entry));
    return {
      ...{ ...outcome, showcaseUrl: url, remoteFetchSucceeded: shared !== null },
      remoteEntries: shared?.publishes.length ?? 0,
    };
  } catch (error) {
    const failure = errorMessage(error);
    logFailure("showcase", `${published.url} is not listed`, error);
    return { ...none, showcaseError: failure, showcaseHint: designUploadAdvice(failure) };
  }
}

async function entryOf(
  ctx: AgentsContext,
  published: PublishedVersion,
  geo: Promise<GeoResult | null>,
  isPictured: boolean,
): Promise<ShowcasePublish> {
  const { clientSlug, slug, project, card, title, url, version, publishedAt, brain } = published;
  const cloud = ctx.getCloudConfig();
  const key = thumbnailKey(clientSlug ?? slug, version);
  const [thumbnailUrl, score, author] = await Promise.all([
    isPictured ? captureShowcaseThumbnail({ brain, previewUrl: url, key, expect: title }) : null,
    geo.catch(() => null),
    published.author || (cloud && tokenOwner(cloud).then((owner) => owner?.name)),
  ]);
  return {
    projectSlug: clientSlug ?? slug,
    projectName: clientSlug ? clientName(clientSlug) : project.name,
    ...{ cardId: card.id, cardTitle: title, url, version, publishedAt },
    type: clientSlug ? "dna" : "site",
    ...(author && { author }),
    ...(thumbnailUrl && { thumbnailUrl }),
    ...(score && { geoGrade: score.grade, geoScore: score.score }),
  };
}
