import type { WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { siteHost } from "../../../common/site-host.js";
import { sshPromptLine } from "../../agents/session/secrets/index.js";
import { createItemCard } from "../../agents/session/start-item-card.js";
import { startSession } from "../../agents/session/start-session.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { isWordpressDeploysRepo } from "../../store/cowork/cowork-cards.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { SitesContext } from "../context.js";
import { writeWpDeployCredentials } from "./deploy-credentials.js";
import { ensureWordpressDeploysProject } from "./deploy-project.js";
import { wordpressDeployPrompt } from "./deploy-prompt.js";
import { type DeploySource, type DeployTarget, deployTargetOf } from "./deploy-target.js";
import { profileRefusal } from "./riroraz.js";
import { changeRirorazConfig } from "./riroraz-file.js";
import { assertHostFree } from "./site-hold.js";
import { listWordpressSites } from "./wordpress-sites.js";

export interface DeployRequest {
  type: "wpdeploy";
  title: string;
  input: unknown;
  wpSiteId: string;
  mode: "deploy" | "update";
  source: DeploySource;
  /**
   * Records the card. Called before its agent starts, because the start may fail and be repeated, even by the next
   * server.
   */
  noteCard?(deploy: DeployCard): Promise<void>;
}

export interface DeployCard {
  cardId: string;
  slug: string;
  site: DeployTarget;
}

export type DeploySession = { itemId: string } & (DeployCard | { error: string });

const starts = new KeyedQueue();

/**
 * Lets an agent build a client's WordPress site. Most errors are recorded with the item and returned. Throws if another
 * agent is working on that site, or if the user has to allow a folder first.
 */
export async function startWordpressDeploySession(
  ctx: SitesContext,
  request: DeployRequest,
): Promise<DeploySession> {
  const sites = await listWordpressSites(ctx.config);
  const siteUrl = sites.find(({ id }) => id === request.wpSiteId)?.siteUrl ?? "";
  return starts.run(siteHost(siteUrl), async () => {
    if (siteUrl) await assertSiteFree(ctx, siteUrl);
    return start(ctx, request, sites);
  });
}

/**
 * Throws if another agent is working on the site. Called before there is a card, so that a refused deploy creates none.
 * The start of the agent checks this again.
 */
async function assertSiteFree(ctx: SitesContext, siteUrl: string): Promise<void> {
  const projects = await ctx.registry.listWithSlugs();
  const project = projects.find(({ repoPath }) => isWordpressDeploysRepo(repoPath));
  if (project) await assertHostFree(ctx, { slug: project.slug, name: project.name, host: siteHost(siteUrl) });
}

async function start(
  ctx: SitesContext,
  request: DeployRequest,
  sites: readonly WordpressSiteEntry[],
): Promise<DeploySession> {
  const items = await ctx.getCoworkerStore();
  const { type, title, input } = request;
  const { id: itemId } = await items.create({ type, title, input });
  try {
    const site = sites.find(({ id }) => id === request.wpSiteId);
    if (!site) throw new Error("WordPress site not found in the registry.");
    const refusal = profileRefusal(site, sites);
    if (refusal) throw new Error(refusal);
    // First update the profile with which the agent's tool finds the site, because it may still have an old address.
    await changeRirorazConfig([site]);
    const card = await createDeployCard(ctx, request, site, itemId);
    const deploy = { ...card, site: deployTargetOf(site) };
    await request.noteCard?.(deploy);
    await startSession(ctx, card);
    return { itemId, ...deploy };
  } catch (error) {
    const reason = errorMessage(error) || "Could not start the WordPress deploy session";
    logWarning("wp-deploy", `failed: ${reason}`);
    await items.update(itemId, { status: "failed", error: reason });
    // Throw, so that the page can ask the user to allow the folder.
    if (error instanceof FolderNotTrustedError) throw error;
    return { itemId, error: reason };
  }
}

async function createDeployCard(
  ctx: SitesContext,
  { title, mode, source }: DeployRequest,
  site: WordpressSiteEntry,
  item: string,
): Promise<{ slug: string; cardId: string }> {
  const slug = await ensureWordpressDeploysProject(ctx.registry);
  const target = deployTargetOf(site);
  const sshHint = site.authMethod === "ssh-alias" ? ((await sshPromptLine(slug)) ?? "") : "";
  const promptWith = (credsPath?: string) =>
    wordpressDeployPrompt({ source, mode, site: target, sshHint, credsPath });
  const { cardId } = await createItemCard(ctx, {
    slug,
    card: {
      title,
      prompt: promptWith(),
      baseRef: "main",
      model: "opus",
      effort: "high",
      skills: ["riroraz"],
      autoCommit: false,
    },
    item,
  });
  if (site.authMethod === "password" && site.password) {
    // The file is named after the card, so the prompt can only name it now.
    const prompt = promptWith(await writeWpDeployCredentials(cardId, site));
    await (await ctx.getBoardManager(slug)).updateCard(cardId, { prompt });
  }
  return { slug, cardId };
}
