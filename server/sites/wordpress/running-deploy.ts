import { join } from "node:path";
import type { Card } from "../../../common/records/board.js";
import { isClosed, isInProgress } from "../../../common/records/columns.js";
import type { SessionState } from "../../../common/records/session.js";
import { hasLivingAgent } from "../../agents/session/adopt-session.js";
import { entryExists } from "../../lib/file-there.js";
import type { SitesContext } from "../context.js";
import { siteOfPrompt } from "./deploy-prompt.js";
import { DEPLOY_RECORD } from "./deploy-record.js";
import { siteHost } from "./riroraz.js";

const ENDED: readonly SessionState[] = ["paused", "completed", "failed"];

/** The card whose agent works on a site, whoever started it and wherever; null when the site is free. */
export async function findRunningDeploy(
  ctx: SitesContext,
  slug: string,
  siteUrl: string,
): Promise<Readonly<Card> | null> {
  const host = siteHost(siteUrl);
  for (const card of await (await ctx.getBoardManager(slug)).getCards()) {
    const site = isClosed(card.columnId) ? null : siteOfPrompt(card.prompt);
    if (site !== null && siteHost(site) === host && (await isAtWork(ctx, slug, card))) return card;
  }
  return null;
}

async function isAtWork(ctx: SitesContext, slug: string, { id, columnId }: Readonly<Card>): Promise<boolean> {
  const sessions = await ctx.getSessionManager(slug);
  const session = await sessions.get(id);
  // Without one here, a colleague's machine has it.
  if (!session) return isInProgress(columnId);
  if (ENDED.includes(session.state) || !(await hasLivingAgent(ctx, { cardId: id, sessions }))) return false;
  // Agents rest after each turn, also when they have only asked something. The record is their last act.
  return session.state === "running" || !(await entryExists(join(session.workspacePath, DEPLOY_RECORD)));
}
