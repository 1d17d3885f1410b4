/*
 * Publishes a design from the shared clone under its client's slug, in an order that lets several
 * machines share one sequence of version numbers. First the number is written to the design's
 * `dna.json` and pushed, then the built output is uploaded, and last the card and the gallery
 * learn of the new version. The reserved number and the upload's id travel together from the claim
 * to the upload. The number is held until everything has ended, whether it worked or not.
 */
import { join } from "node:path";
import { designVersionUrl } from "../../../common/designs/object-key.js";
import { type DesignLocation, parseStudioId, repoPathOf } from "../../../common/designs/repo-path.js";
import { withoutMark } from "../../../common/designs/slugs.js";
import type { AgentsContext } from "../../agents/context.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import { requirePublishBrain } from "../publish/publish-brain.js";
import { joinAlerts, publishDesignToR2 } from "../publish/publish-design.js";
import { type LiveVersion, listInShowcase, settleDesign, versionFields } from "../publish/settle-design.js";
import { type TakenVersion, takeVersion } from "../publish/take-version.js";
import { commitStudioChanges, STUDIO_EDIT, withDesignRepo } from "../repo/design-repo.js";
import { DnaGitError } from "../repo/dna-git-error.js";
import { mergeDnaRecord } from "../repo/dna-record.js";
import {
  beginUpload,
  endUpload,
  undoInterruptedUploads,
  uploadMark,
  uploadPushed,
} from "../repo/pending-uploads.js";
import { highestOfOthers } from "../repo/push-design.js";
import { dnaRepoDir, readDesignAt } from "../repo/repo-designs.js";
import type { SitePublish } from "../updates/site-publish.js";
import { cardForDesign } from "./card-design.js";

export interface Republished {
  url: string;
  version: number;
  committed: boolean;
  /**
   * Tells the user if the client's site doesn't have this version, or if pages use files that aren't published.
   * Otherwise null.
   */
  siteAlert: string | null;
}

/** Publishes a design from the shared repository, with the studio's edits, as its client's next version. */
export async function republishDesign(
  ctx: AgentsContext,
  { designId }: { designId: string },
): Promise<Republished> {
  requireOrgFeature("designPublishing");
  const location = parseStudioId(designId);
  if (!location) {
    throw new RpcError(
      "BAD_REQUEST",
      "only a design from the shared DNA repo can be published again from the editor",
    );
  }
  const folder = join(dnaRepoDir(), repoPathOf(location));
  // Comes before the folder is checked and before a new upload is begun for this design.
  await undoInterruptedUploads();
  await assertPublishable(folder);
  const { brain } = requirePublishBrain(ctx);
  const { designsPublicUrl, designsBucket } = cloudflareSettings(ctx.config);
  // Stands outside the `try` because `claimVersion` releases its number itself when it throws.
  // Once it returns, this function owns the number and has to release it.
  const { taken, upload } = await claimVersion(ctx, location, designsPublicUrl ?? "");
  try {
    // `leftOut` is split off here so that it isn't spread into `live` or the result. It reaches
    // the user through `siteAlert` instead.
    const { leftOut, ...published } = await uploadPushed(upload, () =>
      publishDesignToR2({
        sourceDir: join(folder, "output"),
        slug: location.client,
        version: taken.version,
        r2BaseUrl: designsPublicUrl,
        r2Bucket: designsBucket,
        brain,
      }),
    );
    const live = { ...published, publishedAt: new Date().toISOString(), clientSlug: location.client, brain };
    const alert = await updateCardAndGallery(ctx, location, designId, live);
    return { ...published, committed: true, siteAlert: joinAlerts(alert, leftOut) };
  } catch (error) {
    // An `RpcError` already has a code for the caller and passes unchanged. Anything else becomes
    // an internal error with its message.
    throw error instanceof RpcError ? error : new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  } finally {
    taken.release();
  }
}

async function assertPublishable(folder: string): Promise<void> {
  // Both are needed: the clone itself, and this design's record in it. A clone that lacks the
  // design fails with the same message as no clone.
  const isHere =
    (await entryExists(join(dnaRepoDir(), ".git"))) && (await entryExists(join(folder, "dna.json")));
  if (!isHere) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "the DNA clone is not on this machine, or this design is not in it",
    );
  }
  if (!(await entryExists(join(folder, "output", "index.html")))) {
    throw new RpcError("PRECONDITION_FAILED", "the design has no built output to publish");
  }
}

/**
 * Commits the design's uncommitted changes and reserves a version number. Pushes before the upload, because the push
 * shows whether another machine was faster with the same number.
 */
async function claimVersion(
  ctx: AgentsContext,
  location: DesignLocation,
  publicUrl: string,
): Promise<{ taken: TakenVersion; upload: string }> {
  const repoPath = repoPathOf(location);
  const record = `${repoPath}/dna.json`;
  const name = `${location.client}/${location.design}`;
  // Reassigned when the number turns out to be in use, so the outer `catch` releases whichever
  // number is current at that time.
  let taken = await takeVersion(ctx, location.client);
  try {
    // The edits in the whole design folder get a commit of their own, ahead of the publish commit,
    // which names just `dna.json`.
    await commitStudioChanges([repoPath], `${STUDIO_EDIT} ${name}`);
    const upload = await withDesignRepo(async (repo) => {
      // Check this again, because the clone is another one if the user has switched to another organization.
      await assertPublishable(join(repo.dir, repoPath));
      // The id goes into the commit message through `uploadMark` and is returned to the caller, so
      // the commit and the upload that follows can be matched.
      const id = await beginUpload(repo.dir);
      try {
        // Each round writes the record anew, since the number, the preview address and the time
        // all change with it.
        for (;;) {
          const { version } = taken;
          const previewUrl = designVersionUrl(publicUrl, location.client, version);
          const updatedAt = new Date().toISOString();
          await mergeDnaRecord(join(repo.dir, repoPath), { version, previewUrl, updatedAt });
          await repo.commit([record], `publish ${name} v${version}${uploadMark(id)}`);
          await repo.push();
          const highest = await highestOfOthers(repo, location);
          // Compared after the push. If this machine pushed 4 and the highest of the others is 3,
          // then 4 stands. If another design also has 4, this number is given up, 4 is passed to
          // `takeVersion` as the highest known, and the record is pushed again with the new
          // number. Equal numbers therefore count as a clash.
          if (version > highest) return id;
          taken.release();
          taken = await takeVersion(ctx, location.client, highest);
        }
      } catch (error) {
        // Undoes the claim in the repository before the pending upload is ended. The error is then
        // thrown on, so that the outer `catch` can release the number.
        await repo.withdraw(record);
        await endUpload(id);
        throw error;
      }
    });
    return { taken, upload };
  } catch (error) {
    taken.release();
    // Git errors are worded for the user here, with "behind" reported as a conflict. Others pass
    // unchanged.
    if (!(error instanceof DnaGitError)) throw error;
    const code = error.code === "behind" ? "CONFLICT" : "INTERNAL_SERVER_ERROR";
    throw new RpcError(code, `not published, since the shared repo was not updated: ${error.message}`);
  }
}

/**
 * Updates the design's card and the gallery. Returns a notice if the client's site lacks this version. Skips the card
 * if it was deleted or is on another machine's board.
 */
async function updateCardAndGallery(
  ctx: AgentsContext,
  location: DesignLocation,
  designId: string,
  live: LiveVersion,
): Promise<string | null> {
  const repoPath = repoPathOf(location);
  const known = await readDesignAt(dnaRepoDir(), repoPath);
  // `||` also replaces an empty title with the design's folder name, whereas the card id below
  // falls back to the design id just when none is recorded.
  const title = withoutMark(known?.title || location.design);
  const cardId = known?.sourceCardId ?? designId;
  const project = { slug: location.client, name: location.client };
  // The card and the gallery don't depend on each other and are updated together. A failure of the
  // card is logged and gives no alert, because the version is public by now.
  const [siteAlert] = await Promise.all([
    updateDesignCard(ctx, designId, { repoPath, title }, live).catch((error: unknown) => {
      logFailure("studio", `the card of ${designId} doesn't know of v${live.version}`, error);
      return null;
    }),
    listInShowcase(ctx, { ...live, cardId, title, project }),
  ]);
  return siteAlert;
}

async function updateDesignCard(
  ctx: AgentsContext,
  designId: string,
  { repoPath, title }: { repoPath: string; title: string },
  live: LiveVersion,
): Promise<string | null> {
  const found = await cardForDesign(ctx, { designId });
  const project = found && (await ctx.registry.get(found.slug));
  const card = found && (await (await ctx.getBoardManager(found.slug)).getCard(found.cardId));
  // The lookups above are skipped when no card was found, so this one check covers a missing card,
  // project or board entry.
  if (!project || !card) return null;
  // Describes the publish to `settleDesign` as one without a checkout or a commit: its folder is
  // the design's output in the shared clone.
  const site: SitePublish = {
    slug: found.slug,
    project,
    card,
    checkout: null,
    dir: join(dnaRepoDir(), repoPath, "output"),
    isInRepo: true,
    isLive: false,
    pages: null,
    commit: null,
    own: null,
    // The studio only knows this folder. If another card has changed the site since, the site keeps that card's pages.
    before: { repoPath, tree: null },
    ownBefore: null,
    isFromStudio: true,
  };
  const push = { pushed: true, repoPath, version: live.version, url: live.url };
  const design = { client: live.clientSlug ?? "", title };
  return settleDesign(ctx, { site, push, design }, versionFields(live));
}
