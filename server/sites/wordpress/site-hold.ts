import { join } from "node:path";
import type { Card } from "../../../common/records/board.js";
import { isClosed, isInProgress } from "../../../common/records/columns.js";
import { siteHost } from "../../../common/site-host.js";
import { isInFocus } from "../../agents/cards/focus-check.js";
import { hasMoreToDo } from "../../agents/completion/assert-finished.js";
import type { SiteHold } from "../../agents/context.js";
import { hasLivingAgent } from "../../agents/session/adopt-session.js";
import type { CardSession } from "../../agents/session/card-session.js";
import { pauseAgent } from "../../agents/session/pause-session.js";
import { Refusal } from "../../agents/session/refusal.js";
import { entryExists } from "../../lib/file-there.js";
import type { SitesContext } from "../context.js";
import { writeWpDeployCredentials } from "./deploy-credentials.js";
import { siteOfDeploy } from "./deploy-prompt.js";
import { DEPLOY_RECORD } from "./deploy-record.js";
import { profileRefusal } from "./riroraz.js";
import { changeRirorazConfig } from "./riroraz-file.js";
import { listWordpressSites } from "./wordpress-sites.js";

const GOES_ON =
  "An agent of this card has worked on the site before. First check what is there, and don't build it again, " +
  "whatever is said below of a first deploy.";

/** The card whose agent is just being started, by the host of its site. */
const held = new Map<string, string>();

/**
 * Reserves a client's site while an agent is being started for a card, because two starts at the same moment would
 * otherwise both find the site free. Throws if another agent is working on the site, or if the settings don't clearly
 * lead to it. Null if the card deploys nothing.
 */
export async function holdSite(ctx: SitesContext, session: CardSession): Promise<SiteHold | null> {
  const { card, cardId, project, slug } = session;
  const siteUrl = siteOfDeploy(card);
  if (!siteUrl) return null;
  const host = siteHost(siteUrl);
  const wanted = { slug, name: project.name, host, cardId };
  // If the site is reserved, `assertHostFree` throws an error that names the other card. Nothing may be awaited between
  // the second check and `held.set`, otherwise two starts could both reserve the site.
  if (held.has(host)) await assertHostFree(ctx, wanted);
  if (held.has(host))
    throw new Refusal(`Another agent is just being started for ${host}.`, { code: "CONFLICT" });
  held.set(host, cardId);
  const release = () => {
    if (held.get(host) === cardId) held.delete(host);
  };
  try {
    await assertHostFree(ctx, wanted);
    const sites = await listWordpressSites(ctx.config);
    const site =
      sites.find((entry) => entry.siteUrl === siteUrl) ??
      sites.find((entry) => siteHost(entry.siteUrl) === host);
    if (!site) {
      throw new Refusal(
        `${host} is not among the WordPress sites any more. Add it in Settings → Connections → WordPress.`,
      );
    }
    const refusal = profileRefusal(site, sites);
    if (refusal) throw new Refusal(refusal);
    return {
      release,
      reminder: GOES_ON,
      async prepare() {
        for (const other of await openDeploysTo(ctx, slug, host)) {
          if (other.id !== cardId) await pauseAgent(ctx, slug, other.id);
        }
        if (site.authMethod === "password" && site.password) await writeWpDeployCredentials(cardId, site);
        await changeRirorazConfig([site]);
      },
    };
  } catch (error) {
    release();
    throw error;
  }
}

interface Wanted {
  /** The project that has the cards for deploys. */
  slug: string;
  name: string;
  host: string;
  /** The card that wants the site. Its own agent doesn't count. */
  cardId?: string;
}

export async function assertHostFree(ctx: SitesContext, { slug, name, host, cardId }: Wanted): Promise<void> {
  const holder = held.get(host);
  const other =
    holder && holder !== cardId
      ? await (await ctx.getBoardManager(slug)).getCard(holder)
      : await findRunningDeploy(ctx, slug, host, cardId);
  if (!other) return;
  throw new Refusal(
    `"${other.title}" has not ended, and two agents would build on ${host} at once. Answer, complete or pause that card in ${name} first.`,
    { code: "CONFLICT" },
  );
}

/** Returns the card whose agent is working on a site, on any machine. Null if the site is free. */
export async function findRunningDeploy(
  ctx: SitesContext,
  slug: string,
  host: string,
  exceptId?: string,
): Promise<Readonly<Card> | null> {
  for (const card of await (await ctx.getBoardManager(slug)).getCards()) {
    if (card.id !== exceptId && isDeployTo(card, host) && (await isAtWork(ctx, slug, card))) return card;
  }
  return null;
}

function isDeployTo(card: Readonly<Card>, host: string): boolean {
  const site = siteOfDeploy(card);
  return site !== null && siteHost(site) === host;
}

async function isAtWork(ctx: SitesContext, slug: string, { id, columnId }: Readonly<Card>): Promise<boolean> {
  const sessions = await ctx.getSessionManager(slug);
  const session = await sessions.get(id);
  // Closed cards only get this quick check, because there are many. Their agents only count if they have been given
  // more to do.
  if (isClosed(columnId)) return session !== null && ctx.terminalManager.isAlive(id) && hasMoreToDo(session);
  // Without a session here, a colleague's machine or a Focus session may have the agent, so only the card's column
  // shows whether it is working.
  if (!session || (await isInFocus(ctx, [id]))) return isInProgress(columnId);
  if (!(await hasLivingAgent(ctx, { cardId: id, sessions }))) return false;
  // Agents are idle after each turn, even if they have only asked something. They are done once they have written the
  // record, because that is their last step.
  return hasMoreToDo(session) || !(await entryExists(join(session.workspacePath, DEPLOY_RECORD)));
}

/**
 * Returns the cards for this site whose agents are still running. They must be paused, because nothing would check
 * whether the site is free if the user typed something into their terminals.
 */
async function openDeploysTo(ctx: SitesContext, slug: string, host: string): Promise<Readonly<Card>[]> {
  const cards = await (await ctx.getBoardManager(slug)).getCards();
  return cards.filter((card) => isDeployTo(card, host) && ctx.terminalManager.isAlive(card.id));
}
