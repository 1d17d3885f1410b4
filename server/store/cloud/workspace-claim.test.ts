/*
 * Runs the claim watch on a fake clock against scripted claim results. A helper turns a list of
 * states into the watch's steps and logs each claim with its time, so one list shows both the
 * waits and the order of the calls. The watch and the remembered state are module variables, which
 * the tests share.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  type ClaimState,
  type ClaimSteps,
  pendingWorkspace,
  setWorkspaceClaimState,
  watchWorkspaceClaim,
} from "./workspace-claim.js";

const CLAIMED = "quellan: the team workspace is ready; claimed its credential";
const HOUR_MS = 3_600_000;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Returns steps whose claims end with these states in turn, and a list of what they did. Null means that nobody is
 * signed in.
 */
function claims(...states: (ClaimState | null)[]) {
  const seen: string[] = [];
  const steps: ClaimSteps = {
    loadSession() {
      // Takes only a null off the list. Any other state stays there for `claim` to return.
      if (states[0] !== null) return { accessToken: "a" };
      states.shift();
      return null;
    },
    async claim() {
      seen.push(`${Date.now() / 1000} s`);
      // When the list is used up, "held" ends the watch without a reload.
      return states.shift() ?? "held";
    },
    reload: () => void seen.push("reload"),
    log: (message) => void seen.push(message),
  };
  return { steps, seen };
}

describe("watchWorkspaceClaim", () => {
  // In the third row, the attempt at 600 s finds no session, so it counts as "unclaimed" and logs
  // no time. The next comes 120 s later, at 720 s, and after "building" another at 750 s.
  it.each<[ClaimState, (ClaimState | null)[], string[]]>([
    ["building", ["building", "claimed"], ["30 s", "60 s", "reload", CLAIMED]],
    ["failed", ["suspended", "held"], ["120 s", "720 s"]],
    ["suspended", [null, "building", "claimed"], ["720 s", "750 s", "reload", CLAIMED]],
    ["claimed", [], []],
    ["unclaimed", [], []],
  ])("after %s, claims again until the workspace is ready: %j", async (state, outcomes, expected) => {
    const { steps, seen } = claims(...outcomes);
    watchWorkspaceClaim(state, steps);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(seen).toEqual(expected);
  });

  it("gives up after five failed claims in a row", async () => {
    // "building" sets the count back to 0 after the first failure. The next five entries all fail,
    // so the watch stops before it takes "claimed".
    const { steps, seen } = claims("unclaimed", "building", null, null, "unclaimed", null, null, "claimed");
    watchWorkspaceClaim("building", steps);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(seen.at(-1)).toBe("quellan: stopped waiting for the team workspace after 5 failed claims");
  });

  it("runs only once: new steps replace the old ones", async () => {
    const first = claims("claimed");
    const second = claims("claimed");
    watchWorkspaceClaim("suspended", first.steps);
    watchWorkspaceClaim("building", second.steps);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect([first.seen, second.seen]).toEqual([[], ["30 s", "reload", CLAIMED]]);
  });

  it("logs that credentials could not be loaded", async () => {
    const { steps, seen } = claims("claimed");
    watchWorkspaceClaim("building", { ...steps, reload: () => Promise.reject(new Error("locked")) });
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(seen).toContain("quellan: could not reload the claimed credentials: locked");
  });
});

it("remembers why the workspace can't be used", () => {
  // "unclaimed" keeps the earlier reason, so "building" appears twice.
  const states = (["building", "unclaimed", "claimed", "suspended", "held"] as const).map((state) => {
    setWorkspaceClaimState(state);
    return pendingWorkspace();
  });
  expect(states).toEqual(["building", "building", null, "suspended", null]);
});
