/*
 * Turns a published studio export into a WordPress deploy session run by an agent. A publish
 * record is chosen first, and its export folder is checked and yields the manifest. From these the
 * code builds the source that the agent works from, and for an update this includes the difference
 * to an earlier deploy. The session starts only once every check has passed. The deploy is
 * recorded through a callback handed to the session, while the live address goes into the shared
 * design repository in the background.
 */
import { dirname, join } from "node:path";
import { parseStudioId, repoPathOf } from "../../../common/designs/repo-path.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { assertFolderTrusted } from "../../store/trust/folder-trust.js";
import type { SitesContext } from "../context.js";
import { isDesignRepoHere, withDesignRepo } from "../repo/design-repo.js";
import { mergeDnaRecord } from "../repo/dna-record.js";
import { dnaRepoDir } from "../repo/repo-designs.js";
import { type DeployCard, startWordpressDeploySession } from "../wordpress/deploy-session.js";
import type { StudioDeploySource } from "../wordpress/deploy-target.js";
import { listWordpressSites } from "../wordpress/wordpress-sites.js";
import { exportTime, hasDesignChanged } from "./design-sum.js";
import { checkedExport } from "./publish-export.js";
import { changedBundleAssets, changedExportPages, type StudioBundle } from "./studio-exports.js";
import {
  addStudioDeploy,
  lastDoneDeployTo,
  readStudioDeploys,
  readStudioPublishes,
  type StudioPublish,
} from "./studio-records.js";

export interface DeployInput {
  designId: string;
  wpSiteId: string;
  /**
   * "update" needs an earlier deploy to the same site to compare with, and is refused without one.
   */
  mode: "deploy" | "update";
  /**
   * Picks the publish with exactly this address. If it is left out, the first recorded publish is
   * used.
   */
  publishUrl?: string;
  /** Whether the user wants this export although the design has changed since. */
  isOlderWanted?: boolean;
}

export interface StartedDeploy {
  cardId: string;
  slug: string;
  siteUrl: string;
}

/**
 * For conditions that the user must settle first, such as publishing the export, before trying
 * again.
 */
const refuse = (sentence: string) => new RpcError("PRECONDITION_FAILED", sentence);

/**
 * Lets an agent build a published export on a client's WordPress site, or apply what has changed since the last deploy.
 */
export async function deployToWordpress(
  ctx: SitesContext,
  input: DeployInput,
  startSession = startWordpressDeploySession,
): Promise<StartedDeploy> {
  requireOrgFeature("designPublishing");
  const { designId, wpSiteId, mode } = input;
  const publish = await chosenPublish(input);
  const { dir, manifest } = await checkedExport(ctx, publish.dir, designId);
  const { bundle, designDir } = manifest;
  if (!bundle) {
    throw refuse("The export lists no bundle; export and publish again with the current studio.");
  }
  // Compares the design's own folder with the sum stored at publishing. The result decides which
  // folder the texts come from, how a refusal is worded, and whether the user must confirm.
  const isOlder = await hasDesignChanged(designDir, publish.designSum);
  const source: StudioDeploySource = {
    kind: "studio",
    designId,
    publishUrl: publish.url,
    // If the design has changed since, use the texts in the export, because the design's own folder has newer ones.
    designDir: isOlder ? dir : designDir,
    dnaFile: await dnaFileOf(designDir),
    bundle,
    ...(mode === "update" && { update: await changesSince(ctx, input, { dir, bundle, isOlder }) }),
  };
  // This comes after the source is built, so an update that has nothing to send is refused before
  // the user is asked about an older export.
  if (isOlder && !input.isOlderWanted) {
    const cause = { type: "DESIGN_CHANGED", exportedAt: exportTime(dir) };
    throw new RpcError("CONFLICT", "The design has changed since this export.", cause);
  }
  // Do everything that can fail before starting the agent. Otherwise the next attempt would send a second agent to the
  // same live site.
  await readStudioDeploys(designId);
  await assertCloneTrusted(designId);
  const title = `${mode === "update" ? "Update" : "Deploy"} ${designId} from the studio`;
  // Only defines the callback. No deploy is recorded until the session code calls it with the
  // card, since the card's id and board aren't known before.
  const noteCard = ({ cardId, slug, site }: DeployCard) =>
    addStudioDeploy(designId, {
      cardId,
      boardSlug: slug,
      wpSiteId,
      siteUrl: site.siteUrl,
      mode,
      publishUrl: publish.url,
      exportDir: dir,
      startedAt: new Date().toISOString(),
      state: "running",
      ...(source.update && { changedPages: source.update.changedPages }),
    });
  const request = { type: "wpdeploy", title, input, wpSiteId, mode, source, noteCard } as const;
  const session = await startSession(ctx, request);
  // A failed start can come back as a value instead of being thrown. An empty error text falls
  // back to the general message.
  if ("error" in session) {
    throw new RpcError(
      "INTERNAL_SERVER_ERROR",
      session.error || "Could not start the WordPress deploy session",
    );
  }
  const { cardId, slug, site } = session;
  // Don't wait for this, because others may be pushing for minutes and the card is ready.
  void noteInRepo(designId, site.siteUrl, cardId).catch((error: unknown) => {
    logWarning("studio.deployToWordpress", `dna.json not updated: ${errorMessage(error)}`);
  });
  return { cardId, slug, siteUrl: site.siteUrl };
}

async function assertCloneTrusted(designId: string): Promise<void> {
  // A design whose id doesn't parse as a repository location skips this check, and so does a
  // machine without the clone.
  if (parseStudioId(designId) && (await isDesignRepoHere())) await assertFolderTrusted(dnaRepoDir(), "git");
}

async function chosenPublish({
  designId,
  publishUrl,
}: DeployInput): Promise<StudioPublish & { dir: string }> {
  const publishes = await readStudioPublishes(designId);
  const publish = publishUrl ? publishes.find(({ url }) => url === publishUrl) : publishes[0];
  if (!publish) {
    throw refuse("Publish the export first; a deploy pulls the engine from the published page.");
  }
  const { dir } = publish;
  if (!dir) throw refuse("This publish predates the deploy path; publish the export again.");
  return { ...publish, dir };
}

async function dnaFileOf(designDir: string): Promise<string | null> {
  // Without this, an empty path would make the search look in the process's working directory.
  if (!designDir) return null;
  // The design's own folder wins over its parent. For "acme/home", this tries
  // "acme/home/design-dna.yml" and then "acme/design-dna.yml".
  for (const folder of [designDir, dirname(designDir)]) {
    const file = join(folder, "design-dna.yml");
    if (await entryExists(file)) return file;
  }
  return null;
}

async function changesSince(
  { config }: SitesContext,
  { designId, wpSiteId }: DeployInput,
  { dir, bundle, isOlder }: { dir: string; bundle: StudioBundle; isOlder: boolean },
) {
  const site = (await listWordpressSites(config)).find(({ id }) => id === wpSiteId);
  // A site that is no longer listed gives an empty address, so the lookup below still runs with
  // the site's id.
  const { siteUrl: address = "" } = site ?? {};
  const last = lastDoneDeployTo(await readStudioDeploys(designId), { wpSiteId, siteUrl: address });
  if (!last) throw refuse("This design has not been deployed to that site yet. Deploy it first.");
  const { record, exportDir, siteUrl } = last;
  // If the two exports yield no comparison, every page of the last deploy's record counts as
  // changed. An empty list is different: it means that no page has changed, and it is kept.
  const changedPages = (await changedExportPages(exportDir, dir)) ?? record.pages.map(({ source }) => source);
  const changedAssets = changedBundleAssets(record.assets, bundle.sha256);
  // Changed assets alone are enough for an update, even if no page differs.
  if (changedPages.length === 0 && changedAssets.length === 0) {
    const host = siteUrl.replace(/^https?:\/\//, "");
    const way = isOlder
      ? " The design has changed since this export: export it again to include the changes."
      : "";
    throw refuse(`Nothing changed since the last deploy to ${host}.${way}`);
  }
  return { record, changedPages, changedAssets };
}

async function noteInRepo(designId: string, liveUrl: string, run: string): Promise<void> {
  const location = parseStudioId(designId);
  if (!location || !(await isDesignRepoHere())) return;
  const repoPath = repoPathOf(location);
  await withDesignRepo(async (repo) => {
    const record = `${repoPath}/dna.json`;
    // A design without this record is left alone, so a deploy never creates one.
    if (!(await entryExists(join(repo.dir, record)))) return;
    await mergeDnaRecord(join(repo.dir, repoPath), { deploy: { liveUrl, run } });
    // Commits just the record, by its path relative to the repository, while the existence check
    // above needs the full path.
    await repo.commit([record], `studio deploy ${location.client}/${location.design} -> ${liveUrl}`);
  });
}
