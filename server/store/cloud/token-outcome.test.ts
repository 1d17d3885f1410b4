/*
 * Checks what happens to a token when the cloud accepts or refuses it: whether a newer stored one
 * takes its place, whether the refusal is remembered and what the user is told. The tests depend
 * on a difference between the configuration file, which another process may have changed, and the
 * token that this process holds since it last read the file. Requests go to a team cloud opened
 * for the tests, which records the tokens it was sent.
 */
import { writeFileSync } from "node:fs";
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { openTeamCloud, type Replacement, type TeamCloud } from "../../../test/bench/index.js";
import type { CloudAccess } from "../context.js";
import { getConfigPath } from "../paths.js";
import { readTokensOfConfig } from "../tokens/keychain.fixture.js";
import { storedMarrowbyCredentials } from "../tokens/marrowby.js";
import { getBrainToken, reloadMintedTokens } from "../tokens/minted-tokens.js";
import { ANYTHING, anObject } from "./answer-shapes.js";
import { askCloud } from "./ask-cloud.js";
import {
  isTokenRejected,
  recordTokenOutcome,
  tokenFingerprint,
  tokenFingerprintState,
} from "./token-outcome.js";
import { pendingWorkspace } from "./workspace-claim.js";

let cloud: TeamCloud;
let reported: string[];

beforeAll(async () => {
  cloud = await openTeamCloud();
});
// With no tokens left, the cloud refuses them all until a test adds one.
beforeEach(() => {
  cloud.tokens.clear();
  cloud.requests.length = 0;
  reported = [];
  // Collects the messages instead of printing them. `push` returns the new length, which is at
  // least 1, so the result is true, as after a successful write.
  vi.spyOn(process.stderr, "write").mockImplementation((text) => Boolean(reported.push(String(text))));
});
afterEach(() => {
  vi.restoreAllMocks();
});

/** Stores settings as another process would. This process only knows them after it has read the file again. */
const storeCloud = (settings: Partial<CloudAccess>) =>
  writeFileSync(getConfigPath(), JSON.stringify({ cloud: settings }));
const storeToken = (apiToken: string) => storeCloud({ apiToken });

/**
 * Makes this process hold the token. A later `storeToken` changes the file alone, which leaves the
 * process with an outdated one.
 */
async function holdToken(apiToken: string): Promise<void> {
  storeToken(apiToken);
  await readTokensOfConfig();
}

const sentTokens = () => cloud.requests.map((request) => request.token);

/**
 * Passes a new settings object each time, so a token replaced in it doesn't carry over to the next
 * request.
 */
const ask = (apiToken: string, path = "/api/org-connections") =>
  askCloud({ workersUrl: cloud.url, apiToken }, path, ANYTHING);

describe("the token of a request", () => {
  it("is replaced if this machine stores a newer one", async () => {
    await holdToken("old-1");
    storeToken("new-1");
    cloud.tokens.add("new-1");
    const settings = { workersUrl: cloud.url, apiToken: "old-1" };
    // A copy, because `askCloud` writes the newer token into the object it is given. This one
    // still has "old-1" after the first requests are done.
    const late = { ...settings };
    const connections = (access: CloudAccess) => askCloud(access, "/api/org-connections", anObject());
    // Two requests are refused at about the same time and a third one later. They must all succeed
    // with "new-1", yet the switch is reported once.
    await Promise.all([connections(settings), ask("old-1")]);
    await connections(late);
    expect([settings.apiToken, late.apiToken]).toEqual(["new-1", "new-1"]);
    expect(reported).toEqual([
      "cloud: the Worker refused the brain token; switched to the newer one this machine stores\n",
    ]);
  });

  it("isn't replaced again if the newer one is refused too", async () => {
    await holdToken("old-2");
    storeToken("new-2");
    await expect(ask("old-2")).rejects.toMatchObject({
      message: "Voxbury doesn't accept this computer's token. See Settings → Connections → Voxbury.",
      reason: "Invalid API token",
    });
    // One retry and no more, or two refused tokens would keep the request going forever.
    expect(sentTokens()).toEqual(["old-2", "new-2"]);
    expect(isTokenRejected(tokenFingerprint("new-2"))).toBe(true);

    // A token that the cloud accepts again must lose its mark as rejected.
    cloud.tokens.add("new-2");
    await ask("new-2");
    expect(isTokenRejected(tokenFingerprint("new-2"))).toBe(false);
  });

  it("isn't replaced if it is a client organization's", async () => {
    await holdToken("own");
    cloud.tokens.add("own");
    // This isn't the token that the process holds, so the refusal is passed on in the cloud's own
    // words. "own" would be accepted here, but sending it would act for the wrong organization.
    await expect(ask("organization")).rejects.toMatchObject({ status: 403, message: "Invalid API token" });
    expect(sentTokens()).toEqual(["organization"]);
  });

  it("stays the previous organization's until a restart, and no cloud gets another organization's token", async () => {
    const other = { workersUrl: "https://other.example", apiToken: "theirs" };
    // The stored address ends in a slash and the requested one doesn't, yet the refusal below is
    // still reported as one of this computer's token.
    storeCloud({ workersUrl: `${cloud.url}/`, apiToken: "ours" });
    await readTokensOfConfig();
    storeCloud(other);
    await expect(ask("ours")).rejects.toThrow("Voxbury doesn't accept");
    // This reads the stored credentials again, too, but must not switch to the other organization's token.
    await storedMarrowbyCredentials();
    expect(getBrainToken()).toBe("ours");
    await expect(ask(getBrainToken())).rejects.toThrow("Voxbury doesn't accept");
    // Sent once per call: the newer token in the file belongs to another address, so there is no
    // retry.
    expect(sentTokens()).toEqual(["ours", "ours"]);
    // Does what a restart would do. Afterwards "ours" is no longer this machine's token, and its
    // refusal is reported as any other.
    await reloadMintedTokens();
    await expect(ask("ours")).rejects.toThrow("Invalid API token");
    expect(sentTokens()).not.toContain("theirs");
  });

  // Neither the status 403 nor the text "Invalid API token" is enough by itself to count as a
  // refused token. Otherwise a lack of rights or an outage would trigger a switch.
  it.each<[string, Replacement]>([
    ["another refusal", { status: 403, json: { error: "Admins only" } }],
    ["a page", { status: 403, text: "<html>" }],
    ["a failure", { status: 503, json: { error: "Invalid API token" } }],
  ])("is kept after %s", async (_, reply) => {
    await holdToken("old-3");
    storeToken("new-3");
    const restore = cloud.replace("GET /x", reply);
    await expect(ask("old-3", "/x")).rejects.toMatchObject({ status: reply.status });
    restore();
    expect(sentTokens()).toEqual(["old-3"]);
  });

  it("isn't revealed by the error if it is malformed", async () => {
    // A header can't hold a line break, so the request fails with an error that might quote the
    // value. The pattern rejects "qz" anywhere in the message, and the `s` flag extends that to
    // later lines.
    await expect(ask("qz\nqz")).rejects.toThrow(/^(?!.*qz)/s);
  });
});

describe("recordTokenOutcome", () => {
  it("recognises a workspace that isn't paid for, but only by the current token", async () => {
    await holdToken("t");
    const suspended = { code: "brain_suspended" };
    // Neither another token nor an empty one says anything about this machine's workspace.
    recordTokenOutcome("another", 402, suspended);
    recordTokenOutcome("", 402, suspended);
    expect(pendingWorkspace()).toBeNull();
    recordTokenOutcome("t", 402, suspended);
    // Success with another token must not clear the state either. That takes a success with "t".
    recordTokenOutcome("another", 200, null);
    expect(pendingWorkspace()).toBe("suspended");
    recordTokenOutcome("t", 200, null);
    expect(pendingWorkspace()).toBeNull();
  });
});

// The columns after the name are the recorded and the current fingerprint, whether the token was
// refused, and whether the session runs over stdio. A refusal counts over stdio too, but a mere
// difference between "a" and "b" doesn't. If either fingerprint is missing, nothing can be said.
it.each([
  ["an unknown session", null, "b", true, false, null],
  ["no token now", "a", null, false, false, null],
  ["a refused token", "a", "a", true, true, "rejected"],
  ["the same token", "a", "a", false, false, null],
  ["an older token", "a", "b", false, false, "stale"],
  ["an older token over stdio", "a", "b", false, true, null],
])("tokenFingerprintState checks %s", (_, recorded, current, isRejected, isStdio, expected) => {
  expect(tokenFingerprintState(recorded, current, isRejected, isStdio)).toBe(expected);
});
