/*
 * Takes a card's design through a publish: finds its folder, settles a version number, pushes to
 * the repository, uploads to the public address and hands the result to `afterPublish`. The push
 * runs before the upload because it can still change the number, and the upload then uses the
 * number that the push returns. Numbers taken on the way are held in one list and released at the
 * end, whether the publish succeeds or not. An uploaded new version is recorded as unfinished
 * until the later steps are done, so a repeated publish can continue it.
 */
import { cardDesign } from "../../../common/designs/card-design.js";
import type { GeoResult } from "../../../common/designs/geo.js";
import { designVersionUrl } from "../../../common/designs/object-key.js";
import { isClientSlug, withoutMark } from "../../../common/designs/slugs.js";
import { type DnaSyncFailure, describeDnaSyncFailure } from "../../../common/designs/sync-failure.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { ORG_NOT_SET_UP_MESSAGE, requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import { requireProject } from "../../store/projects/require-project.js";
import { undoInterruptedUploads, uploadPushed } from "../repo/pending-uploads.js";
import { type PushedDesign, pushDesignToDnaRepo } from "../repo/push-design.js";
import { dnaRepo } from "../repo/repo-name.js";
import { askAgent, NeedsAgent } from "../updates/needs-agent.js";
import { assertSiteUnchanged, beginSitePublish, mergeSiteChanges } from "../updates/site-publish.js";
import {
  findUnfinishedVersion,
  forgetUnfinishedPublishes,
  recordUnfinishedPublish,
} from "../updates/unfinished-publish.js";
import { afterPublish, type PublishedVersion } from "./after-publish.js";
import { findGeoDetector, runGeoCheck } from "./geo-check.js";
import { findPreviewSource } from "./preview-source.js";
import { requirePublishBrain } from "./publish-brain.js";
import { joinAlerts, publishDesignToR2 } from "./publish-design.js";
import { DnaPushBlockedError, publishWithRepoGuard } from "./repo-guard.js";
import type { ShowcaseOutcome } from "./showcase-outcome.js";
import { type TakenVersion, takeVersion } from "./take-version.js";

export interface PreviewRequest {
  slug: string;
  cardId: string;
  /**
   * If this is blank, the title that the card already has is used.
   */
  previewTitle?: string;
  /**
   * "replace" works only if the card's version was published under the same name. Otherwise, and
   * without a mode, the publish is a new version.
   */
  mode?: "new" | "replace";
  source?: "worktree" | "repo";
  /**
   * A value that isn't a valid slug is ignored, and the address then uses the project's slug.
   */
  clientSlug?: string;
  /** The client's name as the gallery shows it, unlike the slug. */
  clientName?: string;
  /**
   * Null is passed on as undefined, so it has the same effect as no password in the request.
   */
  reviewPassword?: string | null;
  author?: string;
  /**
   * Matters only if the push fails with the code `no-access`. Other failures still stop the
   * publish.
   */
  publishWithoutRepo?: boolean;
}

/** A published version, with the results of the steps that follow. */
export interface PublishedPreview extends ShowcaseOutcome {
  url: string;
  version: number;
  publishedAt: string;
  /** The folder that was published, how it was chosen, and which others were possible. */
  sourceDir: string;
  workspaceRoot: string;
  sourceStrategy: string;
  sourceCandidates: string[];
  /** Why the design isn't in the shared repository; null if it is. */
  dnaSyncAlert: DnaSyncFailure | null;
  /**
   * Tells the user if the client's site doesn't have this version, if pages use files that aren't published, or if the
   * new password could not be set. Otherwise null.
   */
  siteAlert: string | null;
  isPasswordLost: boolean;
}

const PASSWORD_LOST = "The team cloud did not take the change of the review password. Publish again with it.";

/**
 * Publishes a card's design: first to the shared repository, then to its address, then to the lists. If the card's
 * agent has to change something first, asks the agent and throws.
 */
export async function publishPreview(ctx: AgentsContext, request: PreviewRequest): Promise<PublishedPreview> {
  // Stays outside the `try`, since there is no agent to ask without a project.
  const project = await requireProject(ctx, request.slug);
  try {
    return await publish(ctx, request, project);
  } catch (error) {
    // Other errors go to the caller unchanged. `askAgent` returns the error to throw, so the
    // publish ends here either way.
    if (!(error instanceof NeedsAgent)) throw error;
    throw await askAgent(ctx, request, error);
  }
}

async function publish(
  ctx: AgentsContext,
  request: PreviewRequest,
  project: ProjectMeta,
): Promise<PublishedPreview> {
  const { slug } = request;
  const board = await ctx.getBoardManager(slug);
  const card = await board.getCard(request.cardId);
  if (!card) throw new RpcError("NOT_FOUND", `Card "${request.cardId}" not found`);
  // Checked before the source is looked up, so an organization without a public address fails
  // before anything is pushed.
  const target = publishTarget(ctx);
  const source = await findPreviewSource(ctx, { ...request, project, card });
  const known = cardDesign(card);
  const previewTitle = withoutMark(request.previewTitle?.trim() ?? "");
  const title = previewTitle || known.title;
  const clientSlug = request.clientSlug && isClientSlug(request.clientSlug) ? request.clientSlug : undefined;
  // The name in the address. Version numbers are counted under it, so designs published under the
  // same name share one sequence.
  const publicSlug = clientSlug ?? slug;
  // Null if the design comes from the project's own folder and not from a separate checkout.
  const checkout = source.workspace === project.repoPath ? null : source.workspace;
  await undoInterruptedUploads();
  const site = await beginSitePublish(ctx, { dir: source.dir, checkout, slug, project, card });
  // Start this check now and read its result only at the end, because it takes a while.
  const geo = checkGeo(source.dir).catch(() => null);

  const current = versionUnder(card, publicSlug);
  // Without a version under this name there is nothing to replace. A card published as `joes` v1
  // and now sent to `acme` gets a new number there.
  const isReplaced = request.mode === "replace" && current !== undefined;
  // Holds each number taken during this publish, also one that was given up for a higher one, so
  // that `finally` can release them all.
  const numbers: TakenVersion[] = [];
  // Can run twice: first for a free number, say 1, and again from the push if a colleague has
  // taken that one, which then gives 2. The address is built anew each time because it contains
  // the number.
  const nextVersion = async (highest?: number) => {
    const taken = await takeVersion(ctx, publicSlug, highest);
    numbers.push(taken);
    return { version: taken.version, url: designVersionUrl(target.r2BaseUrl, publicSlug, taken.version) };
  };
  try {
    // A replacement already has its number, so only a new publish looks for an unfinished one to
    // continue.
    const unfinished = isReplaced ? undefined : await findUnfinishedVersion(site, publicSlug);
    // The number to use again, if there is one. In that case no number is taken.
    const kept = isReplaced ? current : unfinished;
    const first =
      kept === undefined
        ? await nextVersion()
        : { version: kept, url: designVersionUrl(target.r2BaseUrl, publicSlug, kept) };
    // Gets the number as a parameter because the push may have moved on from `first`.
    const upload = async (version: number) => {
      const publication = { ...target, sourceDir: source.dir, slug: publicSlug, version };
      // A kept number may already be open at clients, so its index page goes last. If the push
      // moved on to a fresh number, the index page goes first and claims it.
      const live = await publishDesignToR2({ ...publication, isReplaced: version === kept });
      // Reached only if every file was uploaded, because `publishDesignToR2` throws otherwise. If
      // a later step stops the publish, the next one finds this number.
      if (!isReplaced) await recordUnfinishedPublish(site, publicSlug, version);
      return live;
    };
    // The client falls back to the card's known one, unlike the address, which falls back to the
    // project's slug.
    const design = { client: clientSlug ?? known.client, title };
    // If `mergeSiteChanges` returns a push, the design isn't pushed a second time. Only a new
    // publish passes `nextVersion`, since a replacement must keep its number. Outside the
    // repository there is no push, and the upload uses `first`.
    const { uploaded, push } = await pushThenUpload(
      site.isInRepo
        ? async () =>
            (await mergeSiteChanges(site)) ??
            pushDesignToDnaRepo(
              { cardId: card.id, clientSlug: design.client, title, ...first, outputDir: source.dir },
              {
                ...(!isReplaced && { nextVersion }),
                check: (clone) => assertSiteUnchanged(site, clone),
                isUploadNext: true,
              },
            )
        : null,
      async (result) => uploadPushed(result?.upload, () => upload(result?.version ?? first.version)),
      { isWithoutRepo: request.publishWithoutRepo === true, isLive: site.isLive },
    );

    const publishedAt = new Date().toISOString();
    const author = request.author?.trim();
    const clientName = request.clientName?.trim();
    // Blank names are left out entirely, so that they don't overwrite known ones: the gallery
    // keeps the client's name if a later publish doesn't give it.
    const live = {
      ...uploaded,
      publishedAt,
      clientSlug,
      brain: target.brain,
      ...(clientName && { clientName }),
      ...(author && { author }),
    };
    // `isAgain` is false if the push moved on from the unfinished number. `older` is left out if
    // the card already shows the unfinished version, which would otherwise count as its own
    // predecessor.
    const published: PublishedVersion = {
      site,
      push,
      design,
      live,
      isReplaced,
      reviewPassword: request.reviewPassword ?? undefined,
      isAgain: uploaded.version === unfinished,
      ...(current !== undefined &&
        current !== unfinished && { older: { version: current, url: card.previewUrl ?? null } }),
    };
    const outcome = await afterPublish(ctx, published, previewTitle ? { previewTitle } : {}, geo);
    // Must come after `afterPublish`: if that throws, the record remains and a new attempt
    // continues with the same number.
    await forgetUnfinishedPublishes(site);
    // `outcome` is spread first so that the joined `siteAlert` replaces its own, which is one of
    // the three parts.
    return {
      ...outcome,
      siteAlert: joinAlerts(
        outcome.isPasswordLost ? PASSWORD_LOST : null,
        outcome.siteAlert,
        uploaded.leftOut,
      ),
      url: uploaded.url,
      version: uploaded.version,
      publishedAt,
      sourceDir: source.dir,
      workspaceRoot: source.workspace,
      sourceStrategy: source.strategy,
      sourceCandidates: source.candidates ?? [],
      dnaSyncAlert: describeDnaSyncFailure(push, dnaRepo()),
    };
  } finally {
    for (const taken of numbers) taken.release();
  }
}

/**
 * Returns the card's version that is published under this name. Undefined if the card was published under another
 * client's name, where the same number belongs to another design.
 */
function versionUnder({ previewUrl = "", previewVersion }: Readonly<Card>, slug: string): number | undefined {
  // A card that was never published has no number to compare.
  if (previewVersion === undefined) return undefined;
  // Leaves exactly one slash at the end, so an address saved with none or several still matches.
  const address = `${previewUrl.replace(/\/+$/, "")}/`;
  // The base is empty, so only the end of the address counts and a changed host doesn't matter. A
  // card at `joes/v1/` gives undefined for `acme`.
  return address.endsWith(designVersionUrl("", slug, previewVersion)) ? previewVersion : undefined;
}

/** Returns where the organization publishes designs. Throws if that isn't set up. */
function publishTarget(ctx: AgentsContext) {
  requireOrgFeature("designPublishing");
  const { designsPublicUrl: r2BaseUrl, designsBucket: r2Bucket } = cloudflareSettings(ctx.config);
  if (!r2BaseUrl) throw new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE);
  return { r2BaseUrl, r2Bucket, ...requirePublishBrain(ctx) };
}

/**
 * Gives null without a detector. The caller turns a failure into null too, so this check can't
 * make a publish fail.
 */
async function checkGeo(folder: string): Promise<GeoResult | null> {
  const detector = await findGeoDetector();
  return detector ? runGeoCheck(detector, folder) : null;
}

/**
 * Runs the upload behind the push, or alone if there is no push, and turns failures into
 * `RpcError`s that the caller can show.
 */
async function pushThenUpload<Uploaded>(
  push: (() => Promise<PushedDesign>) | null,
  upload: (push: PushedDesign | null) => Promise<Uploaded>,
  { isWithoutRepo, isLive }: { isWithoutRepo: boolean; isLive: boolean },
): Promise<{ uploaded: Uploaded; push: PushedDesign | null }> {
  try {
    if (!push) return { uploaded: await upload(null), push: null };
    // Signing in can solve `no-auth`, so the user's wish to go on without the repository counts
    // for `no-access` alone.
    const canOverride = ({ code }: PushedDesign) => isWithoutRepo && code === "no-access";
    return await publishWithRepoGuard({ push, upload, canOverride });
  } catch (error) {
    // These already have their code, which the general case below would overwrite.
    if (error instanceof RpcError) throw error;
    // Passes the failed push along as data, so that the caller can tell `no-access` from `no-auth`
    // without reading the message.
    if (error instanceof DnaPushBlockedError)
      throw new RpcError("PRECONDITION_FAILED", error.message, {
        type: error.name,
        push: error.push,
        isLive,
      });
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || "Failed to publish preview");
  }
}
