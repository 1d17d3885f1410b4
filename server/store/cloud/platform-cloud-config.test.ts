/*
 * Checks which cloud applies to a configuration: this machine's own or that of the client
 * organization the user switched to. Addresses come from plain configuration objects and tokens
 * from a token store that is filled before each test, so the expected results show how the two are
 * joined. The tables at the end check when settings are complete enough to be used and where an
 * organization's pages are.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { getConfigPath } from "../paths.js";
import { keychainIn } from "../tokens/keychain.fixture.js";
import { initMintedTokens, setMintedToken, setOrgBrainToken } from "../tokens/minted-tokens.js";
import {
  activeOrgCloudConfig,
  cloudConfigOf,
  orgPagesUrl,
  platformCloudConfig,
  usableCloud,
} from "./platform-cloud-config.js";

const items = keychainIn(new Map());

beforeEach(async () => {
  await initMintedTokens({ items, configPath: getConfigPath(), log: () => undefined });
  // The two tokens differ, so an expected `apiToken` shows whose token was taken.
  await setMintedToken("brain", "own");
  await setOrgBrainToken("acme", "theirs");
});

const cloud = { enabled: true, workersUrl: "https://own.example/", mcpTransport: "stdio" as const };
const acme = { name: "Acme", workersUrl: "https://acme.example/" };
const config = { cloud, clientOrganizations: { acme } };

describe("the cloud that applies", () => {
  it("is the machine's, with its stored token", () => {
    const settings = { ...cloud, apiToken: "own", machineId: undefined, deviceId: undefined };
    expect(platformCloudConfig({ cloud })).toEqual(settings);
    expect(activeOrgCloudConfig(config)).toEqual(settings);
    expect(platformCloudConfig({})).toBeNull();
  });

  it("doesn't count as the team platform if it is another cloud", () => {
    const other = { cloud: { ...cloud, isPlatform: false } };
    expect(platformCloudConfig(other)).toBeNull();
    expect(cloudConfigOf(other)?.apiToken).toBe("own");
  });

  it("is that of the client organization that the user switched to", () => {
    const switched = { ...config, activeOrganization: "acme" };
    const settings = { enabled: true, workersUrl: acme.workersUrl, apiToken: "theirs", mcpTransport: "http" };
    expect(activeOrgCloudConfig(switched)).toEqual(settings);
    // "constructor" is a property that plain objects inherit, not an organization. The lookup
    // accepts own keys alone, so this falls back to the machine's cloud and its token "own".
    expect(activeOrgCloudConfig({ ...config, activeOrganization: "constructor" })?.apiToken).toBe("own");
  });
});

// The cases change at most one value of complete settings. Blanks count as missing, so " " gives
// null just as a switched-off cloud does.
it.each([
  [{}, true],
  [{ enabled: false }, false],
  [{ workersUrl: " " }, false],
  [{ apiToken: " " }, false],
])("usableCloud with %j: %s", (change, expected) => {
  const access = usableCloud({ ...cloud, apiToken: "own", ...change });
  expect(access).toEqual(expected ? { workersUrl: cloud.workersUrl, apiToken: "own" } : null);
});

// An organization's own `pagesUrl` wins over the address built from its `workersUrl`. In the last
// case nobody has switched and the cloud counts as the team platform, so its address isn't used
// and the result is null.
it.each([
  [{ activeOrganization: "acme" }, "https://acme.example/pages"],
  [
    { activeOrganization: "acme", clientOrganizations: { acme: { ...acme, pagesUrl: "https://p.example" } } },
    "https://p.example",
  ],
  [{ orgPagesUrl: "https://set.example" }, "https://set.example"],
  [{ cloud: { ...cloud, isPlatform: false } }, "https://own.example/pages"],
  [{}, null],
])("orgPagesUrl for %j is %s", (change, expected) => {
  expect(orgPagesUrl({ ...config, ...change })).toBe(expected);
});
