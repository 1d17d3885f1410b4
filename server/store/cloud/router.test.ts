/*
 * Calls the connections router against a team cloud opened for the tests and checks what it
 * answers when that cloud replies, fails or can't be asked. The cloud's reply is set through
 * `cloud.orgConnections`, and the last good one is kept in a mirror file that some tests read or
 * write directly. Several tests call the router repeatedly, because the result depends on what an
 * earlier call has left behind.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { fileSandbox, openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import type { CloudAccess, StoreContext } from "../context.js";
import { FolderStore } from "../projects/folder-store.js";
import { ProjectRegistry } from "../projects/project-registry.js";
import { orgDnaRepo } from "./org-settings.js";
import { connectionsRouter } from "./router.js";

/**
 * The copy of the last answer that counted, which stands in while the cloud gives none.
 */
const mirrorPath = join(fileSandbox().dataDir, "org-connections.json");
const OFF = { on: false, reason: "Your organization hasn't set this up yet." };

let cloud: TeamCloud;
beforeAll(async () => {
  cloud = await openTeamCloud();
});
// Without this, a test could be answered from the copy that the previous one left. `force` allows
// for the file not being there yet.
beforeEach(() => rmSync(mirrorPath, { force: true }));

/**
 * Rejects, so a query that needed a board or session manager would fail visibly.
 */
const none = () => Promise.reject(new Error("not needed here"));

/**
 * Passing null means that there is no cloud to ask. The default applies to a missing argument
 * alone, and it is evaluated at the call, when `cloud` has been opened.
 */
function caller(config: Partial<StoreContext["config"]> = {}, access: CloudAccess | null = accessOf(cloud)) {
  return connectionsRouter.createCaller({
    registry: new ProjectRegistry(async () => undefined),
    folderStore: new FolderStore(),
    getBoardManager: none,
    evictBoardManager: none,
    getSessionManager: none,
    config: { ...defaultConfig(), ...config },
    getCloudConfig: () => access,
  });
}

const accessOf = ({ url, token }: TeamCloud): CloudAccess => ({ workersUrl: url, apiToken: token });
const readMirror = () => JSON.parse(readFileSync(mirrorPath, "utf8"));
/**
 * `configured` is what makes a connection count. For email that is enough to open the gate, even
 * with an empty `config`.
 */
const connection = (config: object, secrets = {}) => ({ configured: true, config, secrets });

describe("connections.gates", () => {
  it("enables what the organization has set up", async () => {
    const config = {
      accountId: "a",
      reviewBaseUrl: " review.example//",
      designsPublicUrl: "designs.example/",
    };
    cloud.orgConnections = {
      upstream: "live",
      connections: { cloudflare: connection(config), email: connection({}) },
    };
    // `toEqual` also proves that `designsPublicUrl` is missing: without a bucket, publishing is
    // off and the address is withheld.
    expect(await caller().gates()).toEqual({
      gates: { reviewLinks: { on: true }, designPublishing: OFF, email: { on: true }, fennick: OFF },
      reviewBaseUrl: "https://review.example",
      stale: false,
    });
    // A stale answer still replaces the previous one as a whole. Email is no longer in it, so its
    // gate closes, while the added bucket opens publishing.
    cloud.orgConnections = {
      upstream: "stale",
      connections: { cloudflare: connection({ ...config, designsBucket: "b" }) },
    };
    expect(await caller().gates()).toMatchObject({
      gates: { designPublishing: { on: true }, email: OFF },
      designsPublicUrl: "https://designs.example",
      stale: true,
    });
  });

  it("keeps the last answer while the cloud can't be asked", async () => {
    cloud.orgConnections = {
      upstream: "live",
      connections: { email: connection({}, { key: "re_123", b: false }) },
    };
    await caller().gates();
    // If the cloud sends a secret by mistake, it isn't stored either.
    expect(readMirror().connections.email.secrets).toEqual({ key: true, b: false });

    expect(await caller({}, null).gates()).toMatchObject({ gates: { email: { on: true } }, stale: true });
    // This is how an older cloud answers. An empty answer from it proves nothing, so the last one still counts.
    cloud.orgConnections = { connections: {} };
    expect(await caller().gates()).toMatchObject({ gates: { email: { on: true } }, stale: true });
    // A page instead of JSON is no answer either, so it must not erase what is known.
    const restore = cloud.replace("GET /api/org-connections", { text: "<html>" });
    expect(await caller().gates()).toMatchObject({ gates: { email: { on: true } }, stale: true });
    restore();
    // This cloud says that nothing is set up, which counts.
    cloud.orgConnections = { upstream: "unconfigured", connections: {} };
    expect(await caller().gates()).toMatchObject({ gates: { email: OFF }, stale: false });
    // The copy names the cloud it came from, so that it isn't taken for another cloud's answer.
    expect(readMirror()).toEqual({ connections: {}, cloud: cloud.url });
  });

  it("never uses another organization's settings", async () => {
    const email = { upstream: "live", connections: { email: connection({}) } };
    cloud.orgConnections = email;
    await caller().gates();
    const other = await openTeamCloud();
    // Fails for the first request alone, so the second call below gets a proper answer.
    other.replace("GET /api/org-connections", { status: 503, times: 1 });
    const unread = "Your organization's settings could not be read. Try again in a moment.";
    expect(await caller({}, accessOf(other)).gates()).toMatchObject({
      gates: { email: { on: false, reason: unread }, designPublishing: { on: false, reason: unread } },
    });
    // The machine's own setting may be the previous organization's, too.
    expect(orgDnaRepo("former/designs")).toBeUndefined();
    // Now the other cloud has answered and its organization has no design repository, so the
    // machine's own setting may be used again.
    await caller({}, accessOf(other)).gates();
    expect(orgDnaRepo("own/designs")).toBe("own/designs");
  });

  it("disables everything if there is no answer and no copy of one", async () => {
    // A copy that can't be parsed counts as none, and must not make the query fail.
    writeFileSync(mirrorPath, "{");
    // The machine's own `reviewBaseUrl` is neither returned nor enough to open the gate for review
    // links.
    expect(await caller({ reviewBaseUrl: "https://own.example" }, null).gates()).toEqual({
      gates: { reviewLinks: OFF, designPublishing: OFF, email: OFF, fennick: OFF },
      stale: true,
    });
  });
});

describe("connections.read", () => {
  const machine = { source: "machine", stale: false, secrets: {}, supersedes: false };
  const organization = { source: "organization", stale: false, secrets: {}, supersedes: false };

  it("reports for each kind whose settings apply", async () => {
    // Covers the ways a kind can fall back. The blank `clientId` leaves google without values, so
    // the machine's apply. `ai` has a value but isn't configured. For cloudflare, the blank
    // address and the unknown field are dropped and `accountId` remains.
    cloud.orgConnections = {
      upstream: "live",
      organization: { name: "Acme", environmentIsCustom: true },
      connections: {
        voxbury: connection({ workersUrl: "https://theirs.example" }, { token: "minted" }),
        cloudflare: connection({ accountId: "theirs", reviewBaseUrl: " ", unknown: "x" }),
        google: connection({ clientId: "  " }),
        email: connection({ domain: "acme.example" }),
        ai: { ...connection({ summaryModel: "m" }), configured: false },
      },
    };
    const settings = await caller({
      cloudflareAccountId: "own",
      googleOAuthClientId: "own-google",
      cloud: { enabled: true, workersUrl: "https://own.example", mcpTransport: "http" },
    }).read();
    // voxbury comes from the organization but keeps the machine's address, so nothing is
    // superseded. cloudflare replaces "own" with "theirs", which sets `supersedes`, and the custom
    // environment adds `mintRefused`.
    expect(settings).toEqual({
      voxbury: {
        ...organization,
        values: { workersUrl: "https://own.example", mcpTransport: "http" },
        secrets: { token: "minted" },
      },
      cloudflare: {
        ...organization,
        values: { accountId: "theirs" },
        supersedes: true,
        mintRefused:
          "Acme runs on its own environment, and Quellan does not issue publish credentials into one.",
      },
      google: { ...machine, values: { clientId: "own-google" } },
      email: { ...organization, values: { domain: "acme.example" } },
      ai: { ...machine, values: {} },
      fennick: { ...machine, values: {} },
      thumbnails: { ...machine, values: {} },
      entra: { ...machine, values: {} },
    });
  });

  it("writes nothing if nothing has changed", async () => {
    cloud.orgConnections = { upstream: "live", connections: { email: connection({}) } };
    await caller().read();
    const text = readFileSync(mirrorPath, "utf8");
    // Trimming leaves the data as it is, but a second write would bring back any whitespace that
    // was cut off. The comparison below would then fail.
    writeFileSync(mirrorPath, text.trim());
    await caller().read();
    expect(readFileSync(mirrorPath, "utf8")).toBe(text.trim());
    expect(existsSync(`${mirrorPath}.lock`)).toBe(false);
  });
});
