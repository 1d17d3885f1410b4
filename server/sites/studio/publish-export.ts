/*
 * Uploads an exported studio folder under a slug made from the design id and keeps a record of
 * each publish. The folder is checked first, then a version number above the recorded ones is
 * reserved, the upload runs with that number, and the result is recorded. Those records serve
 * twice: they give the floor for the next number, and they answer which publish is the latest.
 */
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import { requirePublishBrain } from "../publish/publish-brain.js";
import { publishDesignToR2 } from "../publish/publish-design.js";
import { takeVersion } from "../publish/take-version.js";
import { designSumOf } from "./design-sum.js";
import { checkStudioExport, type StudioExport, studioExportsRoot } from "./studio-exports.js";
import { addStudioPublish, readStudioPublishes, type StudioPublish } from "./studio-records.js";

/** Publishes an export of the studio at its own public address. */
export async function publishExport(
  ctx: AgentsContext,
  { designId, dir: folder }: { designId: string; dir: string },
): Promise<{ url: string; version: number; siteAlert?: string }> {
  requireOrgFeature("designPublishing");
  const { brain } = requirePublishBrain(ctx);
  const exported = await checkedExport(ctx, folder, designId);
  const { dir } = exported;
  // The sum is optional: if it can't be worked out, the publish goes on and is recorded without
  // one.
  const designSum = await designSumOf(exported).catch(() => undefined);
  const slug = studioPublishSlug(designId);
  const { designsPublicUrl, designsBucket } = cloudflareSettings(ctx.config);
  // The 0 covers a design without publishes, for which `Math.max()` would give -Infinity. Recorded
  // versions 3 and 1 give 3.
  const highest = Math.max(0, ...(await readStudioPublishes(designId)).map(({ version }) => version));
  const taken = await takeVersion(ctx, slug, highest);
  try {
    const { url, version, leftOut } = await publishDesignToR2({
      sourceDir: dir,
      slug,
      version: taken.version,
      r2BaseUrl: designsPublicUrl,
      r2Bucket: designsBucket,
      brain,
    });
    const publish = { version, url, publishedAt: new Date().toISOString(), slug, dir, designSum };
    // If recording this fails, only log it, because the export is public already.
    await addStudioPublish(designId, publish).catch((error: unknown) => {
      logFailure("studio", `the publish of ${designId} was not noted`, error);
    });
    return { url, version, ...(leftOut && { siteAlert: leftOut }) };
  } catch (error) {
    if (error instanceof RpcError) throw error;
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  } finally {
    // Runs on success and on failure, so the reservation doesn't outlive this call.
    taken.release();
  }
}

/** Returns the newest published export of a design. Null if none has been published. */
export async function latestPublish({
  designId,
}: {
  designId: string;
}): Promise<Pick<StudioPublish, "version" | "url"> | null> {
  // Takes the first record, so this relies on the records being listed newest first.
  const [latest] = await readStudioPublishes(designId);
  return latest ? { version: latest.version, url: latest.url } : null;
}

export async function checkedExport(
  { config }: Pick<AgentsContext, "config">,
  folder: string,
  designId: string,
): Promise<StudioExport> {
  try {
    return await checkStudioExport(studioExportsRoot(config), folder, designId);
  } catch (error) {
    // Whatever the check throws is reported as a bad request, with its message kept for the
    // caller.
    throw new RpcError("BAD_REQUEST", errorMessage(error));
  }
}

function studioPublishSlug(designId: string): string {
  // `Acme/Home Page!` becomes `acme-home-page-`, then `studio-acme-home-page`. The first
  // replacement turns each run of other characters into one dash, so removing a single dash at
  // either end is enough.
  const name = designId
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return `studio-${name}`;
}
