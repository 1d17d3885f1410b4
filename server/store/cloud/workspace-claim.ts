import { errorMessage } from "../../lib/log.js";

/** Why the team's workspace can't be used yet. */
export type PendingWorkspace = "building" | "failed" | "suspended";

/**
 * How an attempt to get a team-cloud token for this machine ended. "held": the machine already had one. "claimed": it
 * got a new one. "unclaimed": it got none.
 */
export type ClaimState = PendingWorkspace | "held" | "claimed" | "unclaimed";

let pending: PendingWorkspace | null = null;

/** Why Quellan issued no token when it was last asked, in its own words. */
let refusal: string | null = null;

export const claimRefusal = (): string | null => refusal;

export function noteClaimRefusal(said: string): void {
  refusal = said;
}

/** Returns why the team's workspace can't be used. Null if no reason is known. */
export function pendingWorkspace(): PendingWorkspace | null {
  return pending;
}

export function setWorkspaceClaimState(state: ClaimState): void {
  if (state === "claimed" || state === "held") {
    pending = null;
    refusal = null;
  } else if (state !== "unclaimed") pending = state;
}

/** Notes that the cloud refused the current token because the workspace isn't paid for. */
export function workspaceSuspended(): void {
  pending = "suspended";
}

/** Notes that the cloud accepted the current token, so the workspace is running. */
export function workspaceAnswered(): void {
  if (pending === "suspended") pending = null;
  refusal = null;
}

export interface ClaimSteps {
  /** Returns the stored sign-in. Null if nobody is signed in. */
  loadSession(): Promise<{ accessToken: string } | null> | { accessToken: string } | null;
  claim(accessToken: string): Promise<ClaimState>;
  /** Loads the claimed credentials into the live configuration. */
  reload(): Promise<unknown> | unknown;
  log(message: string): void;
}

const CLAIM_AGAIN_MS: Record<PendingWorkspace | "unclaimed", number> = {
  building: 30_000,
  failed: 120_000,
  unclaimed: 120_000,
  suspended: 600_000,
};
const MOST_FAILED_CLAIMS = 5;

let steps: ClaimSteps | null = null;
let timer: NodeJS.Timeout | undefined;
let failedClaims = 0;

/**
 * Claims the token of the team's workspace again and again, until the workspace is ready or several claims in a row
 * have failed. There is only one such watch in a process; a later call replaces its steps.
 */
export function watchWorkspaceClaim(state: ClaimState, newSteps: ClaimSteps): void {
  if (state !== "building" && state !== "failed" && state !== "suspended") return;
  steps = newSteps;
  failedClaims = 0;
  claimLater(state);
}

/** Stops claiming with the old sign-in and ignores the result of a claim that is still running. */
export function forgetWorkspaceClaim(): void {
  clearTimeout(timer);
  steps = null;
  pending = null;
  refusal = null;
}

function claimLater(state: PendingWorkspace | "unclaimed"): void {
  clearTimeout(timer);
  timer = setTimeout(() => void claimAgain(), CLAIM_AGAIN_MS[state]);
  timer.unref();
}

async function claimAgain(): Promise<void> {
  const used = steps;
  if (!used) return;
  const state = await claimOnce(used);
  // If the steps were replaced in the meantime, the new ones have a timer of their own.
  if (steps !== used) return;
  if (state === "unclaimed") failedClaims++;
  else failedClaims = 0;

  if (state === "claimed" || state === "held") {
    steps = null;
    if (state === "claimed") await reloadClaimed(used);
  } else if (failedClaims >= MOST_FAILED_CLAIMS) {
    steps = null;
    used.log(`quellan: stopped waiting for the team workspace after ${MOST_FAILED_CLAIMS} failed claims`);
  } else claimLater(state);
}

async function claimOnce(used: ClaimSteps): Promise<ClaimState> {
  try {
    const session = await used.loadSession();
    return session ? await used.claim(session.accessToken) : "unclaimed";
  } catch {
    return "unclaimed";
  }
}

async function reloadClaimed(used: ClaimSteps): Promise<void> {
  try {
    await used.reload();
  } catch (error) {
    used.log(`quellan: could not reload the claimed credentials: ${errorMessage(error)}`);
  }
  used.log("quellan: the team workspace is ready; claimed its credential");
}
