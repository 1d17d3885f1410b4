import { isClosed } from "../../../common/records/columns.js";
import { completeUnattended } from "../../agents/completion/complete-unattended.js";
import type { AgentsContext } from "../../agents/context.js";
import { hasLivingAgent } from "../../agents/session/adopt-session.js";
import { logFailure } from "../../lib/log.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";
import { runLiveCheck } from "../live-check/live-check.js";
import { deployedPageLinks, settleWordpressDeploy } from "../wordpress/settle-deploy.js";
import {
  readAllStudioDeploys,
  readStudioDeploys,
  type StudioDeploy,
  updateStudioDeploy,
} from "./studio-records.js";

/** The cards whose sites are looked at right now. A check that an earlier process began starts anew. */
const liveChecksInFlight = new Set<string>();

/** How the deploys of a design stand. What has come to its end since the last look is settled by the way. */
export async function studioDeploys(
  ctx: AgentsContext,
  { designId }: { designId: string },
  check = runLiveCheck,
): Promise<StudioDeploy[]> {
  const known = await readStudioDeploys(designId);
  const settled = await Promise.all(known.map((deploy) => settle(ctx, designId, deploy)));
  const deploys = settled.some(Boolean) ? await readStudioDeploys(designId) : known;
  const toCheck = (await openChecks()).filter((open) => open.designId === designId);
  for (const open of toCheck) await startLiveCheck(ctx, open, check);
  return toCheck.length > 0 ? readStudioDeploys(designId) : deploys;
}

/** Settles the deploys of all designs, whether or not anybody looks at them. */
export async function settleStudioDeploys(ctx: AgentsContext): Promise<void> {
  for (const [designId, deploys] of Object.entries(await readAllStudioDeploys()))
    for (const deploy of deploys) await settle(ctx, designId, deploy);
}

/** Looks at the sites whose deploys have ended, one after another: each look is a browser. */
export async function checkStudioDeploys(ctx: AgentsContext, check = runLiveCheck): Promise<void> {
  for (const open of await openChecks()) await (await startLiveCheck(ctx, open, check))?.end;
}

interface OpenCheck {
  designId: string;
  deploy: StudioDeploy;
}

/** Of each site only the newest deploy can be compared with what is there. */
async function openChecks(): Promise<OpenCheck[]> {
  const newest = new Map<string, OpenCheck>();
  for (const [designId, deploys] of Object.entries(await readAllStudioDeploys())) {
    for (const deploy of deploys) {
      const known = newest.get(deploy.wpSiteId);
      if (!known || known.deploy.startedAt < deploy.startedAt)
        newest.set(deploy.wpSiteId, { designId, deploy });
    }
  }
  return [...newest.values()].filter(({ deploy }) => isUnchecked(deploy));
}

async function settle(ctx: AgentsContext, designId: string, deploy: StudioDeploy): Promise<boolean> {
  if (deploy.state !== "running") return false;
  const { boardSlug, cardId } = deploy;
  const found = await ctx
    .getSessionManager(boardSlug)
    .then(async (sessions) => ({ sessions, session: await sessions.get(cardId) }))
    .catch(() => null);
  // Unreadable is not gone.
  if (!found) return false;
  const { sessions, session } = found;
  const isAlive = () => hasLivingAgent(ctx, { cardId, sessions });
  const result = await settleWordpressDeploy({ ...deploy, designId }, { session, isAlive });
  if (result) await updateStudioDeploy(designId, cardId, result);
  return result !== null;
}

function isUnchecked({ state, record, check, cardId }: StudioDeploy): boolean {
  if (state !== "done" || !record || liveChecksInFlight.has(cardId)) return false;
  return !check || check.state === "running";
}

/** Null when one is under way. */
async function startLiveCheck(
  ctx: AgentsContext,
  { designId, deploy }: OpenCheck,
  check: typeof runLiveCheck,
): Promise<{ end: Promise<void> } | null> {
  const { cardId } = deploy;
  if (liveChecksInFlight.has(cardId)) return null;
  liveChecksInFlight.add(cardId);
  const forget = () => liveChecksInFlight.delete(cardId);
  try {
    const running = { state: "running" as const, startedAt: new Date().toISOString() };
    await updateStudioDeploy(designId, cardId, { check: running });
  } catch (error) {
    forget();
    throw error;
  }
  const end = untilServerStops(undefined, async (signal) => {
    try {
      const result = await check(deployedPageLinks(deploy), { signal });
      await updateStudioDeploy(designId, cardId, { check: result });
      if (result.state === "pass") await completeDeploy(ctx, deploy);
    } catch (error) {
      if (!signal.aborted) logFailure("studio.deploys", "live check failed to run", error);
    }
  }).finally(forget);
  return { end };
}

/** Somebody may have given its agent more to do since, or have closed the card. */
async function completeDeploy(ctx: AgentsContext, { boardSlug, cardId }: StudioDeploy): Promise<void> {
  const card = await (await ctx.getBoardManager(boardSlug)).getCard(cardId);
  if (!card || isClosed(card.columnId)) return;
  const sessions = await ctx.getSessionManager(boardSlug);
  const session = await sessions.get(cardId);
  if (session?.state === "running" && (await hasLivingAgent(ctx, { cardId, sessions }))) return;
  await completeUnattended(ctx, boardSlug, cardId);
}
