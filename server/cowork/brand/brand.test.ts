/*
 * Tests the brand and capability procedures through the app's own caller, with a local team cloud
 * and a steered agent behind them. Each test gets a new sandbox and cloud, and `open` then builds
 * a caller for the configuration that the test needs. Tests change the cloud's data directly and
 * check what the procedures return, or write through a procedure and read back. The agent's
 * answers are set in advance, and its log shows the prompt that it received.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  agentLog,
  newCloudFeature,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  steerAgent,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getConfigPath } from "../../store/paths.js";
import { keychainIn } from "../../store/tokens/keychain.fixture.js";
import { initMintedTokens, setMintedToken, setOrgBrainToken } from "../../store/tokens/minted-tokens.js";

/**
 * Both are replaced before each test, and `open` reads `cloud`, so call it inside a test.
 */
let sandbox: Sandbox;
let cloud: TeamCloud;

/**
 * Builds a caller that is connected to the test cloud. The token store is set up first, with an
 * empty keychain in memory, because the cloud's token is saved into it.
 */
async function open(more: Partial<ReturnType<typeof defaultConfig>> = {}) {
  const items = keychainIn(new Map());
  await initMintedTokens({ items, configPath: getConfigPath(), log: () => undefined });
  await setMintedToken("brain", cloud.token);
  const own = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" as const };
  // `more` is spread last, so a test can replace the cloud or, with `cloud: undefined`, remove it.
  return createAppCaller(createServerContext({ ...defaultConfig(), cloud: own, ...more }));
}

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  // The sandbox is new for each test, so a location of the agent's binary remembered from an
  // earlier one must not be reused.
  resetClaudeBinCache();
  cloud = await openTeamCloud();
});

describe("brand", () => {
  it("returns the brands in the cloud, and the page where the organization's own is edited", async () => {
    // The two slashes at the end check that they are removed before the page's path is added.
    const { brand } = await open({ quellanBaseUrl: "https://id.example//" });
    // Nothing is stored yet: a missing brand is null and not an error, and the list is empty. The
    // space in the slug checks that it survives being put into a URL.
    expect([await brand.org(), await brand.list(), await brand.get({ clientSlug: "acme co" })]).toEqual([
      ...[null, [], null],
    ]);
    expect(await brand.quellanOrganizationUrl()).toBe("https://id.example/organization");
    // The row is set after the same caller has already returned null, so `org` has to ask the
    // cloud again.
    cloud.brand.row = { company_name: "Acme", founded_year: 2010, voice: null, primaryColor: "#003" };
    expect(await brand.org()).toMatchObject({
      company_name: "Acme",
      founded_year: 2010,
      primaryColor: "#003",
    });
    await brand.upsert({
      clientSlug: "acme co",
      name: "Bo",
      competitors: ["https://c.example"],
      targetAudience: "All",
    });
    // The input uses camel case and the stored profile snake case: `targetAudience` comes back as
    // `target_audience`.
    const saved = {
      client_slug: "acme co",
      name: "Bo",
      competitors: ["https://c.example"],
      target_audience: "All",
    };
    expect(await brand.get({ clientSlug: "acme co" })).toMatchObject(saved);
    expect(await brand.list()).toMatchObject([saved]);
  });

  it("refuses without a cloud, and passes on the cloud's errors", async () => {
    const { brand } = await open();
    // ".." is refused as a slug, because in a URL path it stands for the parent.
    await expect(brand.get({ clientSlug: ".." })).rejects.toMatchObject({ code: "BAD_REQUEST" });
    // From here on the cloud answers 403, which has to reach the caller as FORBIDDEN with the
    // status in the message.
    cloud.replace("GET /api/brand-profiles/*", { status: 403 });
    await expect(brand.get({ clientSlug: "a" })).rejects.toMatchObject({
      code: "FORBIDDEN",
      message: "Brand profile endpoint failed: HTTP 403",
    });
    const none = await open({ cloud: undefined });
    // Both procedures have to refuse in the same words, which tell the user where to enable the
    // connection.
    const refusal = {
      code: "PRECONDITION_FAILED",
      message: "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.",
    };
    await expect(none.brand.list()).rejects.toMatchObject(refusal);
    await expect(none.brand.org()).rejects.toMatchObject(refusal);
  });
});

describe("brand.enhanceDesignBrief", () => {
  // The least that a brief needs: no client, domain or competitors. `as const` keeps `buildType` a
  // literal type.
  const rough = { buildType: "landing", brandDescription: "A shop", brandVision: "Big" } as const;

  it("includes what is known about the client in the prompt", async () => {
    // The empty tone has to be left out of the prompt. The last expectation proves it, as the
    // audience follows the name directly and the section ends there.
    cloud.brand.profiles.set("bo", {
      client_slug: "bo",
      name: "Bo & Co",
      tone: "",
      target_audience: "Bakers",
    });
    // Three things to tidy up: the code fence around the JSON, the spaces around "Warm", and the
    // null, which becomes an empty string.
    const answer = '```json\n{"brandDescription":" Warm ","brandVision":"Bold","future":null}\n```';
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer }] });
    const { brand } = await open();
    const brief = await brand.enhanceDesignBrief({ ...rough, clientSlug: "bo", competitors: ["c.example"] });
    expect(brief).toEqual({ brandDescription: "Warm", brandVision: "Bold", future: "" });
    const asked = agentLog(sandbox.agentDir).find(({ event }) => event === "print")?.prompt;
    expect(asked).toContain("for a landing build.");
    // No domain was given, and the prompt says so instead of leaving the line blank.
    expect(asked).toContain("- Domain: (none yet - new brand)\n- Brand description: A shop\n");
    expect(asked).toContain("differentiate from:\n- c.example\n\nKnown brand profile");
    expect(asked).toContain("- Brand name: Bo & Co\n- Target audience: Bakers\n\nYour job:");
  });

  // Each row pairs what the agent returns with the expected message. `answer` is the text of a
  // well-formed reply, while `stdout` is the raw output, so the last row fails one step earlier.
  // "[1]" is valid JSON but not an object, and the third row lacks `brandVision`.
  it.each([
    [{ answer: "Sorry" }, "Claude's design brief result is not valid JSON. First 200 chars: Sorry"],
    [{ answer: "[1]" }, "Claude's design brief result is not a JSON object"],
    [
      { answer: '{"brandDescription":"x"}' },
      "Claude's design brief result is missing brandDescription or brandVision",
    ],
    [{ stdout: "Hi" }, "Claude returned non-JSON output. First 200 chars: Hi"],
  ])("explains what was wrong with the answer %j", async (answer, message) => {
    steerAgent(sandbox.agentDir, { printAnswers: [answer] });
    const { brand } = await open();
    await expect(brand.enhanceDesignBrief(rough)).rejects.toMatchObject({
      code: "INTERNAL_SERVER_ERROR",
      message,
    });
  });
});

// Two clouds hold the same feature, so a change that reached the wrong one would show.
// `capabilities` works in the user's own organization and `there` in the client's.
it("switches a feature on and off in the organization that the user has switched to", async () => {
  const client = await openTeamCloud();
  for (const { features } of [cloud, client]) features.push(newCloudFeature("lab", "Lab"));
  const acme = { name: "Acme", workersUrl: client.url };
  // An organization with its own environment has features, but no chips from the platform.
  const own = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" as const, isPlatform: false };
  const { capabilities } = await open({ cloud: own });
  const there = await open({ clientOrganizations: { acme }, activeOrganization: "acme" });
  await setMintedToken("brain", cloud.token);
  // Set after both calls of `open`, since each call sets up the token store with an empty
  // keychain.
  await setOrgBrainToken("acme", client.token);

  const off = { id: "lab", enabled: false } as const;
  await there.capabilities.setEnabled({ ...off, level: "org", family: "feature" });
  expect((await there.capabilities.features()).features).toMatchObject([
    { enabled: false, orgEnabled: false },
  ]);
  // Still on here, so the change at organization level went to the client's cloud alone.
  expect((await capabilities.features()).features).toMatchObject([{ enabled: true, orgEnabled: true }]);

  // At user level the feature goes off for this user, while `orgEnabled` stays true: `enabled`
  // needs both.
  await capabilities.setEnabled({ ...off, level: "user", family: "feature" });
  expect((await capabilities.features()).features).toMatchObject([
    { enabled: false, orgEnabled: true, userEnabled: false },
  ]);
  // Without `family` the call is about a chip, and this environment has none from the platform, so
  // it is refused.
  await expect(capabilities.setEnabled({ ...off, level: "user" })).rejects.toThrow(
    "Cloud sync is not configured, so the chip registry cannot be edited.",
  );
});
