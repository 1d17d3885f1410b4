import { DONE_COLUMN } from "../../../common/records/columns.js";
import { changeColumn } from "../../agents/cards/change-column.js";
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
  const toCheck = deploys.filter(isUnchecked);
  for (const deploy of toCheck) await startLiveCheck(ctx, designId, deploy, check);
  return toCheck.length > 0 ? readStudioDeploys(designId) : deploys;
}

/** Settles the deploys of all designs, whether or not anybody looks at them. */
export async function settleStudioDeploys(ctx: AgentsContext): Promise<void> {
  for (const [designId, deploys] of Object.entries(await readAllStudioDeploys()))
    for (const deploy of deploys) await settle(ctx, designId, deploy);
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

async function startLiveCheck(
  ctx: AgentsContext,
  designId: string,
  deploy: StudioDeploy,
  check: typeof runLiveCheck,
): Promise<void> {
  const { boardSlug, cardId } = deploy;
  if (liveChecksInFlight.has(cardId)) return;
  liveChecksInFlight.add(cardId);
  const end = () => liveChecksInFlight.delete(cardId);
  try {
    const running = { state: "running" as const, startedAt: new Date().toISOString() };
    await updateStudioDeploy(designId, cardId, { check: running });
  } catch (error) {
    end();
    throw error;
  }
  void untilServerStops(undefined, async (signal) => {
    try {
      const result = await check(deployedPageLinks(deploy), { signal });
      await updateStudioDeploy(designId, cardId, { check: result });
      if (result.state === "pass") {
        await changeColumn(ctx, { slug: boardSlug, cardId, toColumnId: DONE_COLUMN });
      }
    } catch (error) {
      if (!signal.aborted) logFailure("studio.deploys", "live check failed to run", error);
    }
  }).finally(end);
}
