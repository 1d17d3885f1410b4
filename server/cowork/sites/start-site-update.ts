import { readFile } from "node:fs/promises";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { startSession } from "../../agents/session/start-session.js";
import { storeWorktreeUpload } from "../../agents/session/uploads.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { CoworkContext, StartedItem } from "../context.js";

export interface SiteUpdateInput {
  siteId: string;
  instructions: string;
  uploadIds: string[];
}

const TAG = "coworker.startSiteUpdate";

/**
 * Lets an agent change a live website as its client asks. If that fails, the item has the error. Also throws if the
 * user has to allow a folder first.
 */
export async function startSiteUpdate(ctx: CoworkContext, input: SiteUpdateInput): Promise<StartedItem> {
  const site = (await ctx.clientSites.list()).find(({ id }) => id === input.siteId);
  const items = await ctx.getCoworkerStore();
  const title = `\u{1F501} Update ${site?.name || input.siteId}`;
  const { id: itemId } = await items.create({ type: "site-update", title, input });
  try {
    const { slug, card } = await ctx.clientSites.createUpdateCard(updatable(site), {
      title,
      instructions: input.instructions,
      bringDocuments: (worktree) => bringDocuments(ctx, worktree, input.uploadIds),
    });
    const links = { boardCardId: card.id, boardProjectSlug: slug };
    // Link the card first. If the start fails, the user can then try again on the card.
    await items.update(itemId, { links });
    await startSession(ctx, { slug, cardId: card.id });
    await items.update(itemId, { status: "handed-off" });
    return { itemId, cardId: card.id, slug };
  } catch (error) {
    const reason = errorMessage(error) || "Could not start the site update session";
    logWarning(TAG, `failed: ${reason}`);
    await items.update(itemId, { status: "failed", error: reason });
    // Pass this on, because the page then asks the user to allow the folder.
    if (error instanceof FolderNotTrustedError) throw error;
    return { itemId, error: reason };
  }
}

function updatable(site: DeployedSite | undefined): DeployedSite {
  if (!site) throw new RpcError("NOT_FOUND", "That site is not in the registry.");
  const { name, status, platform, repoPath } = site;
  if (status !== "deployed") {
    const sentence = `${name} is ${status}, not deployed. Only a deployed site can be updated.`;
    throw new RpcError("PRECONDITION_FAILED", sentence);
  }
  if (!repoPath?.trim()) {
    const sentence = `${name} is a ${platform} site, which has no build in a repo to revise.`;
    throw new RpcError("PRECONDITION_FAILED", sentence);
  }
  return site;
}

/** Copies the client's documents into the worktree. Returns their paths there. */
async function bringDocuments(ctx: CoworkContext, worktree: string, uploadIds: string[]): Promise<string[]> {
  const paths: string[] = [];
  for (const id of uploadIds) {
    const upload = await ctx.designs.resolveStoredUpload(id);
    if (!upload) {
      logWarning(TAG, `upload ${id} is missing; skipping`);
      continue;
    }
    const stored = await storeWorktreeUpload(worktree, upload.name, await readFile(upload.path));
    paths.push(stored.relativePath);
  }
  return paths;
}
