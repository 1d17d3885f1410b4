/*
 * Checks requests to the team cloud when a token is refused, when no answer comes and when
 * outcomes are recorded, against a bench cloud that accepts just the tokens added to it. The
 * renewal cases rest on a gap between this process and the config file: holdToken writes a token
 * and reads it back, and a storeToken after it changes the file alone. The cloud is shared, so its
 * tokens and requests are emptied before each test.
 */
import { writeFileSync } from "node:fs";
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { openTeamCloud, type Replacement, type TeamCloud } from "../../../test/bench/index.js";
import { getConfigPath } from "../paths.js";
import { readTokensOfConfig } from "../tokens/keychain.fixture.js";
import { CloudSilentError, cloudFetch, withSilenceLimit, withTokenRefresh } from "./cloud-fetch.js";
import {
  isTokenRejected,
  recordTokenOutcome,
  tokenFingerprint,
  tokenFingerprintState,
} from "./token-outcome.js";
import { pendingWorkspace } from "./workspace-claim.js";

let cloud: TeamCloud;
let told: string[];

beforeAll(async () => {
  cloud = await openTeamCloud();
});
beforeEach(() => {
  cloud.tokens.clear();
  cloud.requests.length = 0;
  told = [];
  // push returns the new length, at least 1, so the mock returns true as a successful write does.
  vi.spyOn(process.stderr, "write").mockImplementation((text) => Boolean(told.push(String(text))));
});
afterEach(() => {
  vi.restoreAllMocks();
});

/** What another process stores; this one knows it only after it looked again. */
const storeToken = (apiToken: string) =>
  writeFileSync(getConfigPath(), JSON.stringify({ cloud: { apiToken } }));

async function holdToken(apiToken: string): Promise<void> {
  storeToken(apiToken);
  await readTokensOfConfig();
}

const sentTokens = () => cloud.requests.map((request) => request.token);

describe("cloudFetch", () => {
  it("goes on with the newer token that this machine stores", async () => {
    await holdToken("old-1");
    storeToken("new-1");
    cloud.tokens.add("new-1");
    const settings = { apiToken: "old-1" };
    const late = { apiToken: "old-1" };
    const answers = await Promise.all([
      cloudFetch(settings, `${cloud.url}/api/org-connections`),
      cloudFetch({ apiToken: "old-1" }, `${cloud.url}/api/org-connections`),
    ]);
    // This call starts after the switch, still with old-1. It must end up with new-1 too, yet no
    // second line may reach stderr.
    answers.push(await cloudFetch(late, `${cloud.url}/api/org-connections`));
    expect(answers.map((answer) => answer.status)).toEqual([200, 200, 200]);
    expect([settings.apiToken, late.apiToken]).toEqual(["new-1", "new-1"]);
    expect(told).toEqual([
      "cloud: the Worker refused the brain token; switched to the newer one this machine stores\n",
    ]);
  });

  it("asks no third time when the newer token is refused too", async () => {
    await holdToken("old-2");
    storeToken("new-2");
    // new-2 isn't added to the cloud, so both tokens are refused. The body can still be read below
    // because cloudFetch looks at a clone of the answer.
    const answer = await cloudFetch({ apiToken: "old-2" }, `${cloud.url}/x`);
    expect(await answer.json()).toEqual({ error: "Invalid API token" });
    expect(sentTokens()).toEqual(["old-2", "new-2"]);
    expect(isTokenRejected(tokenFingerprint("new-2"))).toBe(true);

    // A later success with the same token takes the rejection back.
    cloud.tokens.add("new-2");
    await cloudFetch({ apiToken: "new-2" }, `${cloud.url}/api/org-connections`);
    expect(isTokenRejected(tokenFingerprint("new-2"))).toBe(false);
  });

  it("gives a client organization's refused token no successor", async () => {
    await holdToken("own");
    cloud.tokens.add("own");
    // The cloud would accept the machine's own token, but the refused one isn't the token it held,
    // so the 403 comes back after a single request.
    const answer = await cloudFetch({ apiToken: "organization" }, `${cloud.url}/x`);
    expect([answer.status, sentTokens()]).toEqual([403, ["organization"]]);
  });

  // Each reply differs from a token refusal in one respect: another error text, a body that is no
  // JSON, or status 503 with the right text. A newer token is stored, so a wrong verdict would
  // show up as a second request.
  it.each<[string, Replacement]>([
    ["another refusal", { status: 403, json: { error: "Admins only" } }],
    ["a page", { status: 403, text: "<html>" }],
    ["a failure", { status: 503, json: { error: "Invalid API token" } }],
  ])("answers %s as it is", async (_, reply) => {
    await holdToken("old-3");
    storeToken("new-3");
    const restore = cloud.replace("GET /x", reply);
    const answer = await cloudFetch({ apiToken: "old-3" }, `${cloud.url}/x`);
    restore();
    expect(answer.status).toBe(reply.status);
    expect(await answer.text()).toBe(reply.text ?? JSON.stringify(reply.json));
    expect(sentTokens()).toEqual(["old-3"]);
  });

  it("keeps the caller's headers and body, also when it repeats", async () => {
    await holdToken("old-4");
    storeToken("new-4");
    cloud.tokens.add("new-4");
    const init = {
      method: "PUT",
      body: '{"a":1}',
      headers: { "content-type": "application/json", "x-own": "1" },
    };
    await cloudFetch({ apiToken: "old-4" }, `${cloud.url}/doc`, init);
    expect(cloud.documents.get("/doc")).toEqual({ a: 1 });
    expect(cloud.requests.map(({ headers }) => headers["x-own"])).toEqual(["1", "1"]);
  });

  it("repeats no token in the error of a damaged one", async () => {
    // The s flag lets the dot cross line breaks, so the lookahead would find qz on either side of
    // the newline.
    await expect(cloudFetch({ apiToken: "qz\nqz" }, cloud.url)).rejects.toThrow(/^(?!.*qz)/s);
  });
});

it("withTokenRefresh lets the caller say what a refusal is", async () => {
  await holdToken("old-5");
  storeToken("new-5");
  const tokens: string[] = [];
  const answer = await withTokenRefresh(
    { apiToken: "old-5" },
    async (token) => {
      tokens.push(token);
      return new Response("{}", { status: token === "old-5" ? 401 : 200 });
    },
    (status) => status === 401,
  );
  expect([answer.status, tokens]).toEqual([200, ["old-5", "new-5"]]);
});

it("withSilenceLimit ends a request that gets no answer", async () => {
  const restore = cloud.replace("GET /x", { silent: true });
  // fetch rejects with the reason passed to abort, hence a CloudSilentError and no general
  // AbortError.
  const request = withSilenceLimit((signal) => fetch(`${cloud.url}/x`, { signal }), 50);
  await expect(request).rejects.toThrow(CloudSilentError);
  restore();
});

describe("recordTokenOutcome", () => {
  it("knows a workspace that is not paid for, by the current token alone", async () => {
    await holdToken("t");
    const suspended = { code: "brain_suspended" };
    // Neither another token nor an empty one may mark the workspace as suspended. Likewise, the
    // 200 for another token further down must not clear the mark.
    recordTokenOutcome("another", 402, suspended);
    recordTokenOutcome("", 402, suspended);
    expect(pendingWorkspace()).toBeNull();
    recordTokenOutcome("t", 402, suspended);
    recordTokenOutcome("another", 200, null);
    expect(pendingWorkspace()).toBe("suspended");
    recordTokenOutcome("t", 200, null);
    expect(pendingWorkspace()).toBeNull();
  });
});

// The columns after the name are the recorded and the current fingerprint, isRejected, isStdio and
// the verdict. Without a recorded fingerprint the verdict is null even after a rejection. A
// rejection counts over stdio too, but a differing fingerprint is stale only without stdio.
it.each([
  ["an unknown session", null, "b", true, false, null],
  ["no token now", "a", null, false, false, null],
  ["a refused token", "a", "a", true, true, "rejected"],
  ["the same token", "a", "a", false, false, null],
  ["an older token", "a", "b", false, false, "stale"],
  ["an older token over stdio", "a", "b", false, true, null],
])("tokenFingerprintState judges %s", (_, recorded, current, isRejected, isStdio, expected) => {
  expect(tokenFingerprintState(recorded, current, isRejected, isStdio)).toBe(expected);
});
