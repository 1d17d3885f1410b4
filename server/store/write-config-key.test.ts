import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { beforeEach, describe, expect, it } from "vitest";
import { getConfigPath } from "./paths.js";
import { getBrainToken, initMintedTokens } from "./tokens/minted-tokens.js";
import { writeConfigKey } from "./write-config-key.js";

const secrets = new Map<string, string>();
const keychain = {
  available: () => true,
  read: async (name: string) => secrets.get(name) ?? null,
  write: async (name: string, value: string) => void secrets.set(name, value),
  remove: async (name: string) => void secrets.delete(name),
};
const noKeychain = { ...keychain, available: () => false };
const init = (items: typeof keychain) =>
  initMintedTokens({ items, configPath: getConfigPath(), log: () => undefined });
const readConfig = () => JSON.parse(readFileSync(getConfigPath(), "utf8"));

beforeEach(() => {
  secrets.clear();
  writeFileSync(getConfigPath(), JSON.stringify({ port: 1, theme: "dark" }));
});

describe("writeConfigKey", () => {
  it("stores and removes one setting", async () => {
    expect(await writeConfigKey("theme", "light")).toBe("light");
    expect(readConfig()).toEqual({ port: 1, theme: "light" });
    await writeConfigKey("theme", undefined);
    expect(readConfig()).toEqual({ port: 1 });
  });

  it("loses none of many changes at once", async () => {
    const keys = Array.from({ length: 20 }, (_, index) => `key${index}`);
    await Promise.all(keys.map((key) => writeConfigKey(key, key)));
    expect(Object.keys(readConfig())).toHaveLength(22);
  });

  it.each([
    ["the keychain", keychain, { enabled: true }],
    ["the file, where there is no keychain,", noKeychain, { enabled: true, apiToken: "t" }],
  ])("puts a team-cloud token into %s and never into its answer", async (_, items, stored) => {
    await init(items);
    expect(await writeConfigKey("cloud", { enabled: true, apiToken: " t " })).toEqual({ enabled: true });
    expect([getBrainToken(), readConfig().cloud]).toEqual(["t", stored]);
    // A section without a token leaves the stored one alone.
    await writeConfigKey("cloud", { enabled: false });
    expect(getBrainToken()).toBe("t");
    await writeConfigKey("cloud", { enabled: true, apiToken: " " });
    expect([getBrainToken(), readConfig().cloud]).toEqual(["", { enabled: true }]);
  });

  it("changes nothing when the tokens could not be read", async () => {
    const locked = { ...keychain, read: () => Promise.reject(new Error("locked")) };
    await expect(init(locked)).rejects.toThrow("locked");
    await expect(writeConfigKey("cloud", { apiToken: "t" })).rejects.toThrow("Unlock the Keychain");
    expect([secrets.size, readConfig()]).toEqual([0, { port: 1, theme: "dark" }]);
  });

  it("keeps the token store as it is when the file can't be read", async () => {
    await init(keychain);
    writeFileSync(getConfigPath(), '{"port"');
    const refusal = `${getConfigPath()} exists but could not be read; refusing to overwrite it.`;
    await expect(writeConfigKey("cloud", { apiToken: "t" })).rejects.toThrow(refusal);
    expect([secrets.size, readFileSync(getConfigPath(), "utf8")]).toEqual([0, '{"port"']);
    rmSync(getConfigPath());
  });

  it("refuses a retired key", async () => {
    await expect(writeConfigKey("cloudflareApiToken", "x")).rejects.toThrow(
      "cloudflareApiToken is retired: designs publish through the brain.",
    );
  });
});
