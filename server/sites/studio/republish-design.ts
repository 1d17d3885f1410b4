import { join } from "node:path";
import { designVersionUrl } from "../../../common/designs/object-key.js";
import { type DesignPlace, placeOfStudioId, repoPathOf } from "../../../common/designs/repo-path.js";
import type { AgentsContext } from "../../agents/context.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { cloudflareSettings } from "../../store/cloud/org-settings.js";
import { requirePublishBrain } from "../publish/publish-brain.js";
import { publishDesignToR2 } from "../publish/publish-design.js";
import { type TakenVersion, takeVersion } from "../publish/take-version.js";
import { commitOpenEdits, withDesignRepo } from "../repo/design-repo.js";
import { DnaGitError } from "../repo/dna-git-error.js";
import { mergeDnaRecord } from "../repo/dna-record.js";
import { isVersionTaken } from "../repo/push-design.js";
import { dnaRepoDir, readDesignAt } from "../repo/repo-designs.js";
import { appendShowcaseEntry } from "../showcase/history.js";

/** Publishes a design of the shared repository, as the studio has left it, under its client's next number. */
export async function republishDesign(
  ctx: AgentsContext,
  { designId }: { designId: string },
): Promise<{ url: string; version: number; committed: boolean }> {
  requireOrgFeature("designPublishing");
  const place = placeOfStudioId(designId);
  if (!place) {
    throw new RpcError(
      "BAD_REQUEST",
      "only a design from the shared DNA repo can be published again from the editor",
    );
  }
  const folder = join(dnaRepoDir(), repoPathOf(place));
  await assertPublishable(folder);
  const { brain } = requirePublishBrain(ctx);
  const { designsPublicUrl, designsBucket } = cloudflareSettings(ctx.config);
  const taken = await claimVersion(ctx, place, designsPublicUrl ?? "");
  try {
    const { url, version } = await publishDesignToR2({
      sourceDir: join(folder, "output"),
      slug: place.client,
      version: taken.version,
      r2BaseUrl: designsPublicUrl,
      r2Bucket: designsBucket,
      brain,
    });
    // It is public by now, whatever becomes of the list.
    await noteInShowcase(place, designId, url, version).catch((error: unknown) => {
      logFailure("studio", `the showcase lacks ${designId} v${version}`, error);
    });
    return { url, version, committed: true };
  } catch (error) {
    throw error instanceof RpcError ? error : new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  } finally {
    taken.release();
  }
}

async function assertPublishable(folder: string): Promise<void> {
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
 * Keeps what is open in the design, and gives it a number that no colleague has given away. The push comes before the
 * upload, so it decides between two machines.
 */
async function claimVersion(
  ctx: AgentsContext,
  place: DesignPlace,
  publicUrl: string,
): Promise<TakenVersion> {
  const repoPath = repoPathOf(place);
  const record = `${repoPath}/dna.json`;
  const name = `${place.client}/${place.design}`;
  let taken = await takeVersion(ctx, place.client);
  try {
    await commitOpenEdits([repoPath], `studio edit ${name}`);
    await withDesignRepo(async (repo) => {
      try {
        for (;;) {
          const { version } = taken;
          const previewUrl = designVersionUrl(publicUrl, place.client, version);
          const updatedAt = new Date().toISOString();
          await mergeDnaRecord(join(repo.dir, repoPath), { version, previewUrl, updatedAt });
          await repo.commit([record], `publish ${name} v${version}`);
          await repo.push();
          if (!(await isVersionTaken(repo, place, version))) return;
          taken.release();
          taken = await takeVersion(ctx, place.client, version);
        }
      } catch (error) {
        await repo.withdraw(record);
        throw error;
      }
    });
    return taken;
  } catch (error) {
    taken.release();
    if (!(error instanceof DnaGitError)) throw error;
    const code = error.code === "behind" ? "CONFLICT" : "INTERNAL_SERVER_ERROR";
    throw new RpcError(code, `not published, since the shared repo was not updated: ${error.message}`);
  }
}

async function noteInShowcase(
  { client, design }: DesignPlace,
  designId: string,
  url: string,
  version: number,
): Promise<void> {
  const known = await readDesignAt(dnaRepoDir(), repoPathOf({ client, design }));
  await appendShowcaseEntry({
    projectSlug: client,
    projectName: client,
    cardId: known?.sourceCardId ?? designId,
    cardTitle: known?.title || design,
    version,
    url,
    publishedAt: new Date().toISOString(),
    type: "dna",
  });
}
