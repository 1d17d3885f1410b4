/*
 * Tests where minted tokens are kept and which copy wins: the keychain, the configuration file or
 * the environment of a command. The tests write a configuration, initialize the module with a fake
 * keychain, and then compare the getters with what the file and the keychain hold. The module
 * keeps the loaded tokens and its options between calls, so each test initializes it before it
 * sets or reads a token. The file is deleted after each test.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { getConfigPath } from "../paths.js";
import type { SecretItems } from "./keychain.js";
import {
  clearMintedToken,
  clearOrgBrainToken,
  getBrainToken,
  getMarrowbyToken,
  getOrgBrainToken,
  initMintedTokens,
  initMintedTokensForCommand,
  keychainAvailable,
  mintedTokenPresence,
  mintedTokensReady,
  reloadMintedTokens,
  setMintedToken,
  setOrgBrainToken,
  stripConfigTokens,
} from "./minted-tokens.js";

let logged: string[];
beforeEach(() => {
  logged = [];
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(getConfigPath(), { force: true });
});

const writeConfig = (config: object) => writeFileSync(getConfigPath(), JSON.stringify(config));
const readConfig = () => JSON.parse(readFileSync(getConfigPath(), "utf8"));
const options = (items: SecretItems) => ({
  items,
  configPath: getConfigPath(),
  log: (message: string) => void logged.push(message),
});

interface FakeKeychain extends SecretItems {
  items: Map<string, string>;
  /**
   * While this is true, reading, writing and removing all throw. Tests switch it during a run to
   * lock or unlock the same keychain.
   */
  isLocked: boolean;
  /** Accepts secrets without storing them. */
  isForgetful: boolean;
}

function keychain(secrets: Record<string, string> = {}): FakeKeychain {
  const items = new Map(Object.entries(secrets));
  // Refers to `fake` before its declaration, which works because the check first runs when a
  // method is called.
  const check = () => {
    if (fake.isLocked) throw new Error("The Keychain failed to read it (exit status 51).");
  };
  const fake: FakeKeychain = {
    items,
    isLocked: false,
    isForgetful: false,
    // Stays true while locked, so a locked keychain differs from a missing one: it must lead to an
    // error, not to storing tokens in the file.
    available: () => true,
    async read(name) {
      check();
      return items.get(name) ?? null;
    },
    async write(name, value) {
      check();
      // The write succeeds either way, so the loss can be noticed only by reading the item back.
      if (!fake.isForgetful) items.set(name, value);
    },
    async remove(name) {
      check();
      items.delete(name);
    },
  };
  return fake;
}

/** A keychain that is switched off, as with PLENARA_KEYCHAIN=off. Every call fails. */
const noKeychain: SecretItems = {
  available: () => false,
  read: () => Promise.reject(new Error("called")),
  write: () => Promise.reject(new Error("called")),
  remove: () => Promise.reject(new Error("called")),
};

describe("without a keychain", () => {
  it("keeps the tokens in the configuration", async () => {
    writeConfig({ port: 1, cloud: { enabled: true, apiToken: "b1" }, own: { kept: true } });
    await initMintedTokens(options(noKeychain));
    expect([getBrainToken(), getMarrowbyToken(), keychainAvailable()]).toEqual(["b1", "", false]);

    await setMintedToken("marrowby", "m1");
    await setMintedToken("brain", "b2");
    expect([getBrainToken(), getMarrowbyToken()]).toEqual(["b2", "m1"]);
    // Saving the brain token fills in the missing fields of the `cloud` section. The unknown `own`
    // entry must survive the rewrite.
    expect(readConfig()).toEqual({
      port: 1,
      cloud: { enabled: true, workersUrl: "", mcpTransport: "http", apiToken: "b2" },
      own: { kept: true },
      marrowbyIssuedToken: "m1",
    });

    // Clearing a token and setting it to an empty text have the same effect.
    await clearMintedToken("brain");
    await setMintedToken("marrowby", "");
    expect(mintedTokenPresence()).toEqual({ brain: false, marrowby: false });
    // Searches the whole text, so that neither token can remain under some other key.
    expect(JSON.stringify(readConfig())).not.toMatch(/b2|m1/);
  });

  it("removes only retired tokens, and writes nothing otherwise", async () => {
    await initMintedTokens(options(noKeychain));
    // Starting without a configuration must not create one.
    expect(existsSync(getConfigPath())).toBe(false);

    writeConfig({ cloudflareApiToken: "old", marrowbyIssuedToken: "m1" });
    await initMintedTokens(options(noKeychain));
    expect(readConfig()).toEqual({ marrowbyIssuedToken: "m1" });
    expect(logged).toEqual(["minted tokens: removed the retired Cloudflare publish token"]);
  });
});

describe("with a keychain", () => {
  it("moves the tokens from the configuration there and replaces older items", async () => {
    // Covers three cases at once: "old" gives way to the newer token in the configuration, "m1"
    // has no rival and stays, and the retired "publish-token" is deleted.
    const items = keychain({ "brain-token": "old", "marrowby-token": "m1", "publish-token": "p" });
    writeConfig({ port: 1, cloud: { workersUrl: "w", apiToken: "new" } });
    await initMintedTokens(options(items));
    expect([getBrainToken(), getMarrowbyToken()]).toEqual(["new", "m1"]);
    expect(Object.fromEntries(items.items)).toEqual({ "brain-token": "new", "marrowby-token": "m1" });
    // The key itself is gone, not just emptied, while its neighbours in the section stay.
    expect(readConfig()).toEqual({ port: 1, cloud: { workersUrl: "w" } });
  });

  it("leaves a token that it can't move in the configuration, and uses it", async () => {
    const items = keychain();
    // The write reports success but keeps nothing. Removing the token from the configuration on
    // that report alone would lose the last copy.
    items.isForgetful = true;
    writeConfig({ cloud: { apiToken: "b" } });
    await initMintedTokens(options(items));
    expect(getBrainToken()).toBe("b");
    expect(readConfig()).toEqual({ cloud: { apiToken: "b" } });
    expect(logged).toEqual(["Could not move the brain token into the Keychain; it stays in config.json."]);
  });

  it("isn't ready while the keychain is locked, and loads the tokens when asked again", async () => {
    const items = keychain({ "brain-token": "b" });
    items.isLocked = true;
    await expect(initMintedTokens(options(items))).rejects.toThrow("exit status 51");
    expect([mintedTokensReady(), getBrainToken()]).toEqual([false, ""]);
    // After a failed load, setting a token is refused too, so nothing is written on top of a state
    // that was never read.
    await expect(setMintedToken("brain", "x")).rejects.toThrow("Minted tokens are not initialized.");
    items.isLocked = false;
    // Takes no options: the failed start has already remembered which keychain and file to use.
    await reloadMintedTokens();
    expect(getBrainToken()).toBe("b");
  });

  it("keeps a stored token out of the configuration", async () => {
    const items = keychain();
    await initMintedTokens(options(items));
    // Puts a token into the file after loading, as if something else had written it. Storing the
    // new one must also remove this one, because a token in the configuration replaces the
    // keychain's item at the next start.
    writeConfig({ cloud: { apiToken: "stale" } });
    await setMintedToken("brain", "new");
    expect([items.items.get("brain-token"), readConfig()]).toEqual(["new", { cloud: {} }]);
    await clearMintedToken("brain");
    expect([items.items.size, getBrainToken()]).toEqual([0, ""]);
  });

  it("keeps a token for each client organization", async () => {
    // An organization's item is named "brain-token:" followed by its id. "two" has no item yet,
    // which reads as an empty text, not as an error.
    const items = keychain({ "brain-token:one": "1" });
    writeConfig({ clientOrganizations: { one: {}, two: {} } });
    await initMintedTokens(options(items));
    expect([getOrgBrainToken("one"), getOrgBrainToken("two")]).toEqual(["1", ""]);
    await setOrgBrainToken("two", "2");
    expect([getOrgBrainToken("two"), items.items.get("brain-token:two")]).toEqual(["2", "2"]);
    await clearOrgBrainToken("one");
    expect([getOrgBrainToken("one"), items.items.has("brain-token:one")]).toEqual(["", false]);
    items.isForgetful = true;
    await expect(setOrgBrainToken("two", "3")).rejects.toThrow(
      "The Keychain did not keep the organization's brain token.",
    );
    // The failed change must not reach the loaded state: "2" stays in use, which is also what the
    // keychain still holds.
    expect(getOrgBrainToken("two")).toBe("2");
  });
});

it("refuses an organization's token if it could only be stored in a file", async () => {
  await initMintedTokens(options(noKeychain));
  // Unlike the main brain token, this one has no fallback in the configuration, so the call fails
  // instead of writing it there.
  await expect(setOrgBrainToken("one", "1")).rejects.toThrow(
    "Switching organizations needs the login Keychain, and it is not available.",
  );
});

it("doesn't change a damaged configuration", async () => {
  // The text breaks off in the middle of a key. Treating it as an empty configuration would
  // overwrite whatever can still be recovered from it.
  writeFileSync(getConfigPath(), '{"cloud": {"apiTok');
  await expect(initMintedTokens(options(keychain()))).rejects.toThrow("config.json could not be parsed");
  expect(readFileSync(getConfigPath(), "utf8")).toBe('{"cloud": {"apiTok');
});

describe("a command that an agent started", () => {
  it("uses the tokens in its environment until it has to load newer ones", async () => {
    vi.stubEnv("VOXBURY_API_TOKEN", " env ");
    vi.stubEnv("MARROWBY_API_TOKEN", " m ");
    const items = keychain({ "brain-token": "newer" });
    // With the keychain locked, the start can succeed only if it takes the tokens from the
    // environment without reading any item.
    items.isLocked = true;
    await initMintedTokensForCommand("hooks ingest", options(items));
    expect([getBrainToken(), getMarrowbyToken(), mintedTokensReady()]).toEqual(["env", "m", false]);
    items.isLocked = false;
    await reloadMintedTokens();
    // The reload replaces "env" with the stored "newer". No Marrowby item is stored, so the value
    // from the environment stays in use, without its spaces.
    expect([getBrainToken(), getMarrowbyToken()]).toEqual(["newer", "m"]);
  });

  // Taking the token from the environment needs both a suitable command and a variable that isn't
  // blank. Each row breaks one of these conditions, and the module then loads fully and is ready.
  it.each([
    ["another command", "list", "env"],
    ["a blank variable", "hooks ingest", "  "],
  ])("reads the stored tokens for %s", async (_, command, variable) => {
    vi.stubEnv("VOXBURY_API_TOKEN", variable);
    await initMintedTokensForCommand(command, options(keychain({ "brain-token": "stored" })));
    expect([getBrainToken(), mintedTokensReady()]).toEqual(["stored", true]);
  });
});

it("stripConfigTokens takes out what the token store owns, and nothing else", () => {
  const section = { enabled: true, workersUrl: "w", mcpTransport: "http" as const };
  // `marrowbyIssuedToken` belongs to the token store, but `marrowbyApiToken` is the one the user
  // has pasted and has to stay.
  const stored = {
    ...defaultConfig(),
    cloudflareApiToken: "a",
    marrowbyIssuedToken: "b",
    marrowbyApiToken: "pasted",
    cloud: { ...section, apiToken: "c" },
  };
  // Changes the object in place, so the check below looks at `stored` itself.
  stripConfigTokens(stored);
  expect(stored).toEqual({ ...defaultConfig(), marrowbyApiToken: "pasted", cloud: section });
});
