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

/** Steps whose claims end with these states in turn, null for a missing sign-in, and what they did when. */
function claims(...states: (ClaimState | null)[]) {
  const seen: string[] = [];
  const steps: ClaimSteps = {
    loadSession() {
      if (states[0] !== null) return { accessToken: "a" };
      states.shift();
      return null;
    },
    async claim() {
      seen.push(`${Date.now() / 1000} s`);
      return states.shift() ?? "held";
    },
    reload: () => void seen.push("reload"),
    log: (message) => void seen.push(message),
  };
  return { steps, seen };
}

describe("watchWorkspaceClaim", () => {
  it.each<[ClaimState, (ClaimState | null)[], string[]]>([
    ["building", ["building", "claimed"], ["30 s", "60 s", "reload", CLAIMED]],
    ["failed", ["suspended", "held"], ["120 s", "720 s"]],
    ["suspended", [null, "building", "claimed"], ["720 s", "750 s", "reload", CLAIMED]],
    ["claimed", [], []],
    ["unclaimed", [], []],
  ])("after %s claims again until the workspace is there: %j", async (state, outcomes, expected) => {
    const { steps, seen } = claims(...outcomes);
    watchWorkspaceClaim(state, steps);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(seen).toEqual(expected);
  });

  it("gives up after five claims in a row that got nothing", async () => {
    const { steps, seen } = claims("unclaimed", "building", null, null, "unclaimed", null, null, "claimed");
    watchWorkspaceClaim("building", steps);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(seen.at(-1)).toBe("quellan: stopped waiting for the team workspace after 5 failed claims");
  });

  it("is one watch: new steps take the place of the old", async () => {
    const first = claims("claimed");
    const second = claims("claimed");
    watchWorkspaceClaim("suspended", first.steps);
    watchWorkspaceClaim("building", second.steps);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect([first.seen, second.seen]).toEqual([[], ["30 s", "reload", CLAIMED]]);
  });

  it("tells of credentials that could not be brought in", async () => {
    const { steps, seen } = claims("claimed");
    watchWorkspaceClaim("building", { ...steps, reload: () => Promise.reject(new Error("locked")) });
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(seen).toContain("quellan: could not reload the claimed credentials: locked");
  });
});

it("remembers why the workspace can't be used", () => {
  const states = (["building", "unclaimed", "claimed", "suspended", "held"] as const).map((state) => {
    setWorkspaceClaimState(state);
    return pendingWorkspace();
  });
  expect(states).toEqual(["building", "building", null, "suspended", null]);
});
