import { isDeepStrictEqual } from "node:util";
import { isTurnOpen } from "../../../common/open-turn.js";
import { isClosed } from "../../../common/records/columns.js";
import { siteAddress } from "../../../common/site-host.js";
import { completeUnattended } from "../../agents/completion/complete-unattended.js";
import type { AgentsContext } from "../../agents/context.js";
import { hasLivingAgent } from "../../agents/session/adopt-session.js";
import { shownState } from "../../agents/session/shown-state.js";
import { logFailure } from "../../lib/log.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";
import { RpcError } from "../../lib/rpc-error.js";
import { openStarts } from "../../store/sessions/open-starts.js";
import { runLiveCheck } from "../live-check/live-check.js";
import { type DeployState, readDeployRecord, stateOfDeploy } from "../wordpress/deploy-state.js";
import { deployedPageLinks } from "../wordpress/page-links.js";
import {
  readAllStudioDeploys,
  readStudioDeploys,
  type StudioDeploy,
  updateStudioDeploy,
} from "./studio-records.js";

/**
 * The cards whose sites are being checked right now. Only kept in memory, so that a check that an earlier server didn't
 * finish runs again.
 */
const liveChecksInFlight = new Set<string>();

/** A deploy with its current state. */
export interface ShownDeploy extends Omit<StudioDeploy, "state"> {
  state: DeployState;
  /** Whether the state may still change, so that the page has to ask again. */
  mayChange: boolean;
  /** Whether the site can be checked again, because the user may have corrected it there. */
  mayCheckAgain: boolean;
}

/** Returns the current state of a design's deploys. Starts the checks of their sites that are due. */
export async function studioDeploys(
  ctx: AgentsContext,
  { designId }: { designId: string },
  check = runLiveCheck,
): Promise<ShownDeploy[]> {
  const observed = await Promise.all(
    (await readStudioDeploys(designId)).map((deploy) => determineState(ctx, designId, deploy)),
  );
  const toCheck = (await openChecks()).filter((open) => open.designId === designId);
  for (const open of toCheck) await startLiveCheck(ctx, open, check);
  const known = new Map((await readStudioDeploys(designId)).map((deploy) => [deploy.cardId, deploy]));
  const { newest } = await deploysOfSites();
  const ofSites = new Set(newest.map(({ deploy }) => deploy.cardId));
  return observed.map(({ deploy, state, isOpen }) => {
    const now = known.get(deploy.cardId) ?? deploy;
    return {
      ...now,
      state,
      mayChange: isOpen || (state === "done" && isBeingChecked(now)),
      mayCheckAgain: state === "done" && now.check?.state === "fail" && ofSites.has(now.cardId),
    };
  });
}

/** Checks a site again after its check has failed. The deploy's card stays where it is. */
export async function checkDeployAgain(
  ctx: AgentsContext,
  { designId, cardId }: { designId: string; cardId: string },
  check = runLiveCheck,
): Promise<void> {
  const { newest } = await deploysOfSites();
  const open = newest.find((one) => one.designId === designId && one.deploy.cardId === cardId);
  if (!open) throw new RpcError("CONFLICT", "This site has been deployed again since.");
  await startLiveCheck(ctx, open, check);
}

/** Updates the state of all deploys, even if nobody has them open. */
export async function settleStudioDeploys(ctx: AgentsContext): Promise<void> {
  for (const [designId, deploys] of Object.entries(await readAllStudioDeploys()))
    for (const deploy of deploys) await determineState(ctx, designId, deploy);
}

/** Checks the sites of finished deploys one after another, because each check starts a browser. */
export async function checkStudioDeploys(ctx: AgentsContext, check = runLiveCheck): Promise<void> {
  for (const open of await openChecks()) await (await startLiveCheck(ctx, open, check))?.end;
}

interface ObservedDeploy {
  deploy: StudioDeploy;
  state: DeployState;
  /** Whether the card is still open. The user may then continue with it, so no state is final. */
  isOpen: boolean;
}

/** Determines the current state of a deploy. Use this instead of the stored state, which is only the last known one. */
async function determineState(
  ctx: AgentsContext,
  designId: string,
  deploy: StudioDeploy,
): Promise<ObservedDeploy> {
  const { boardSlug, cardId } = deploy;
  try {
    const [board, sessions] = await Promise.all([
      ctx.getBoardManager(boardSlug),
      ctx.getSessionManager(boardSlug),
    ]);
    const [card, session] = await Promise.all([board.getCard(cardId), sessions.get(cardId)]);
    const isOpen = card !== null && !isClosed(card.columnId);
    const isOver = !isOpen && deploy.state !== "running";
    if (isOver && !ctx.terminalManager.isAlive(cardId)) return { deploy, state: deploy.state, isOpen };

    const isAlive = session !== null && (await hasLivingAgent(ctx, { cardId, sessions }));
    const shown = session && shownState(ctx, session);
    // Whether the agent is just being started, or was interrupted by the last shutdown and is about to be continued.
    const isComing = session
      ? (shown === "running" || shown === "idle") && !isAlive
      : (await openStarts()).some((start) => start.cardId === cardId);
    const isAtWork =
      session !== null && isAlive && isTurnOpen(session) && !ctx.terminalManager.needsInput(cardId);
    const written = session && (await readDeployRecord(session.workspacePath, { ...deploy, designId }));
    const record = written && typeof written !== "string" ? written : (deploy.record ?? written);
    const { state, error } = stateOfDeploy({
      columnId: card?.columnId ?? null,
      agent:
        session || isComing
          ? { isAlive, isAtWork: isAtWork || isComing, isPaused: shown === "paused" }
          : null,
      record,
    });
    const isDone = state === "done" && record !== null && typeof record !== "string";
    const seen: Partial<StudioDeploy> = {
      // Store "waiting" as "running", because older versions only know three states.
      state: state === "waiting" ? "running" : state,
      error,
      ...(isDone && { record, workedAt: session?.lastOutputAt ?? deploy.workedAt }),
      finishedAt:
        state === "done" || state === "failed" ? (deploy.finishedAt ?? new Date().toISOString()) : undefined,
    };
    const next = { ...deploy, ...seen };
    // Write only these fields, because a check of the site may have ended since the deploy was read.
    if (!isDeepStrictEqual(next, { ...seen, ...deploy })) await updateStudioDeploy(designId, cardId, seen);
    return { deploy: next, state, isOpen };
  } catch (error) {
    // If something can't be read, keep the last known state.
    logFailure("studio.deploys", `the deploy of ${cardId} could not be looked at`, error);
    return { deploy, state: deploy.state, isOpen: true };
  }
}

interface OpenCheck {
  designId: string;
  deploy: StudioDeploy;
}

const OVERTAKEN = "a later deploy went to the same site";

/**
 * Returns the newest deploy of each site, and those that were replaced by a newer one. Only the newest can be compared
 * with the site.
 */
async function deploysOfSites(): Promise<{ newest: OpenCheck[]; overtaken: OpenCheck[] }> {
  const all = Object.entries(await readAllStudioDeploys()).flatMap(([designId, deploys]) =>
    deploys.map((deploy): OpenCheck => ({ designId, deploy })),
  );
  all.sort((a, b) => (a.deploy.startedAt < b.deploy.startedAt ? 1 : -1));
  const [newest, overtaken]: [OpenCheck[], OpenCheck[]] = [[], []];
  const sites = new Set<string>();
  for (const one of all) {
    // Two deploys went to the same site if their ids or their addresses match.
    const address = siteAddress(one.deploy.siteUrl);
    const names = [`id ${one.deploy.wpSiteId}`, ...(address ? [`at ${address}`] : [])];
    (names.some((name) => sites.has(name)) ? overtaken : newest).push(one);
    for (const name of names) sites.add(name);
  }
  // Check the sites first that have waited longest.
  return { newest: newest.reverse(), overtaken };
}

/**
 * Returns the deploys whose sites have to be checked. If a newer deploy has replaced one, its check is recorded as
 * skipped.
 */
async function openChecks(): Promise<OpenCheck[]> {
  const { newest, overtaken } = await deploysOfSites();
  for (const { designId, deploy } of overtaken) {
    if (!isUnchecked(deploy)) continue;
    const checkedAt = new Date().toISOString();
    const check = { state: "skipped" as const, pages: [], findings: [], reason: OVERTAKEN, checkedAt };
    await updateStudioDeploy(designId, deploy.cardId, { check });
  }
  return newest.filter(({ deploy }) => isUnchecked(deploy));
}

const isBeingChecked = ({ check }: Pick<StudioDeploy, "check">) => !check || check.state === "running";

/**
 * Whether the site of a finished deploy has to be checked. A check counts only for the work that the agent had done by
 * then.
 */
function isUnchecked(deploy: StudioDeploy): boolean {
  const { state, record, check, cardId, workedAt = "" } = deploy;
  if (state !== "done" || !record || liveChecksInFlight.has(cardId)) return false;
  if (!check || check.state === "running") return true;
  return check.state !== "skipped" && workedAt > (deploy.checkedWork ?? check.checkedAt);
}

/** Starts the check of a site. Null if one is already running. */
async function startLiveCheck(
  ctx: AgentsContext,
  { designId, deploy }: OpenCheck,
  check: typeof runLiveCheck,
): Promise<{ end: Promise<void> } | null> {
  const { cardId, workedAt = "" } = deploy;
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
      await updateStudioDeploy(designId, cardId, { check: result, checkedWork: workedAt });
      // Complete the card only after its first check. Later, the user may have continued with it and have an open
      // question there.
      const isFirst = deploy.checkedWork === undefined && isBeingChecked(deploy);
      if (result.state === "pass" && isFirst) await completeDeploy(ctx, deploy);
    } catch (error) {
      if (!signal.aborted) logFailure("studio.deploys", "live check failed to run", error);
    }
  }).finally(forget);
  return { end };
}

/** Completes a deploy's card, unless it was closed or its agent has been given more to do. */
async function completeDeploy(ctx: AgentsContext, { boardSlug, cardId }: StudioDeploy): Promise<void> {
  const card = await (await ctx.getBoardManager(boardSlug)).getCard(cardId);
  if (!card || isClosed(card.columnId)) return;
  const sessions = await ctx.getSessionManager(boardSlug);
  const session = await sessions.get(cardId);
  if (session?.state === "running" && (await hasLivingAgent(ctx, { cardId, sessions }))) return;
  await completeUnattended(ctx, boardSlug, cardId);
}
