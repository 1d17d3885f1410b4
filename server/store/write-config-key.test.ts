/*
 * Tests how single settings are written, against a real config file and a keychain that keeps its
 * items in a map. Before each test the map is emptied and the file is reset to a port and a theme.
 * Tests then compare up to three things: what the call returned, what the file holds and which
 * token is in use. Those that store a token call `init` first, because the token store has to be
 * read before it accepts one.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultColumns } from "../../common/records/columns.js";
import { getConfigPath } from "./paths.js";
import { HIDDEN_SECRET } from "./tokens/hidden-secrets.js";
import { keychainIn } from "./tokens/keychain.fixture.js";
import { getBrainToken, initMintedTokens } from "./tokens/minted-tokens.js";
import { writeConfigKey } from "./write-config-key.js";

const secrets = new Map<string, string>();
const keychain = keychainIn(secrets);
/**
 * With this one, tokens end up in the config file instead of in `secrets`.
 */
const noKeychain = { ...keychain, available: () => false };
const init = (items: typeof keychain) =>
  initMintedTokens({ items, configPath: getConfigPath(), log: () => undefined });
/**
 * Reads from disk every time, so that tests see what was really saved.
 */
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

  // Each row has a key, values to refuse, a value to accept and a part of the error message. The
  // last row refuses both something that isn't a list and a list that lacks the first column.
  it.each([
    ["maxConcurrentTasks", ["two", 0, 1.5, null], 2, "Choose a whole number from 1 on"],
    ["theme", ["lihgt"], "light", "dark, light"],
    ["linkBrowser", ["opera"], "firefox", "firefox"],
    ["defaultAgent", ["claud"], "cursor", "claude, cursor"],
    [
      "defaultColumns",
      ["x", defaultColumns().slice(1)],
      defaultColumns(),
      "backlog, in-progress, review, done",
    ],
  ])(
    "refuses values of %s that would have no effect, and lists valid ones",
    async (key, wrong, right, choices) => {
      for (const value of wrong) await expect(writeConfigKey(key, value)).rejects.toThrow(choices);
      expect(await writeConfigKey(key, right)).toEqual(right);
    },
  );

  it("loses none of many changes at the same time", async () => {
    const keys = Array.from({ length: 20 }, (_, index) => `key${index}`);
    await Promise.all(keys.map((key) => writeConfigKey(key, key)));
    // The 20 new keys plus `port` and `theme`. If two writes started from the same old content,
    // one would overwrite the other's key and the count would be lower.
    expect(Object.keys(readConfig())).toHaveLength(22);
  });

  it.each([
    ["the keychain", keychain, { enabled: true }],
    ["the file, where there is no keychain,", noKeychain, { enabled: true, apiToken: "t" }],
  ])("stores a team-cloud token in %s and never returns it", async (_, items, stored) => {
    await init(items);
    // The token is trimmed before it is stored, so " t " becomes "t" below.
    expect(await writeConfigKey("cloud", { enabled: true, apiToken: " t " })).toEqual({ enabled: true });
    expect([getBrainToken(), readConfig().cloud]).toEqual(["t", stored]);
    // A section without a token keeps the stored one.
    await writeConfigKey("cloud", { enabled: false });
    expect(getBrainToken()).toBe("t");
    // A blank token is trimmed to an empty one, which replaces the stored token. The field must
    // then be gone from the file, too.
    await writeConfigKey("cloud", { enabled: true, apiToken: " " });
    expect([getBrainToken(), readConfig().cloud]).toEqual(["", { enabled: true }]);
  });

  it("changes nothing if the tokens could not be read", async () => {
    // Reading fails, so `init` rejects and the token store never becomes ready. The write must
    // then stop before it touches the keychain or the file.
    const locked = { ...keychain, read: () => Promise.reject(new Error("locked")) };
    await expect(init(locked)).rejects.toThrow("locked");
    await expect(writeConfigKey("cloud", { apiToken: "t" })).rejects.toThrow("Unlock the Keychain");
    expect([secrets.size, readConfig()]).toEqual([0, { port: 1, theme: "dark" }]);
  });

  it("doesn't change the token store if the file can't be read", async () => {
    await init(keychain);
    // Cut off in the middle, so it can't be parsed. The write has to notice this before it stores
    // the token, or the token would change while the rest of the section is lost.
    writeFileSync(getConfigPath(), '{"port"');
    const refusal = `${getConfigPath()} exists but could not be read; refusing to overwrite it.`;
    await expect(writeConfigKey("cloud", { apiToken: "t" })).rejects.toThrow(refusal);
    expect([secrets.size, readFileSync(getConfigPath(), "utf8")]).toEqual([0, '{"port"']);
    rmSync(getConfigPath());
  });

  it.each([
    ["cloudflareApiToken", "cloudflareApiToken is retired: designs publish through the brain."],
    ["__proto__", '"__proto__" can\'t be the name of a setting.'],
    ["constructor", '"constructor" can\'t be the name of a setting.'],
  ])("refuses the key %s", async (key, sentence) => {
    // The value is an object because assigning one to "__proto__" would replace the prototype
    // without an error and store nothing.
    await expect(writeConfigKey(key, { port: 2 })).rejects.toThrow(sentence);
    expect(readConfig()).toEqual({ port: 1, theme: "dark" });
  });

  // "8080" is refused because it is a string, and 65,536 is one above the highest port. Null is a
  // wrong value here; only undefined removes a setting.
  it.each(["banana", "8080", 0, 80.5, 65_536, null])("refuses %j as a port", async (port) => {
    await expect(writeConfigKey("port", port)).rejects.toThrow(
      `The port can't be ${JSON.stringify(port)}. Choose a number from 1 to 65535`,
    );
    expect(readConfig()).toMatchObject({ port: 1 });
  });

  it("keeps what the machine got when it joined the cloud, until the section is removed", async () => {
    await init(keychain);
    const given = { machineId: "m", deviceId: "d", isPlatform: true };
    await writeConfigKey("cloud", { ...given, enabled: true, workersUrl: "a" });
    const next = { workersUrl: "b", deviceId: "d2" };
    // `machineId` and `isPlatform` come from the stored section because `next` lacks them, while
    // its own `deviceId` wins. `enabled` isn't one of the kept fields, so it disappears.
    const expected = { machineId: "m", isPlatform: true, ...next };
    expect(await writeConfigKey("cloud", next)).toEqual(expected);
    expect(readConfig().cloud).toEqual(expected);
    await writeConfigKey("cloud", undefined);
    expect(readConfig()).not.toHaveProperty("cloud");
  });

  it("keeps what was changed in the file since the sender was shown the section", async () => {
    await init(noKeychain);
    const shown = { openai: { apiKey: "a" }, gemini: { apiKey: "g" }, custom: { baseUrl: "old" } };
    // Without a third argument the section is replaced as a whole. This stands for an edit of the
    // file after the sender was shown `shown`.
    await writeConfigKey("models", { ...shown, openai: { apiKey: "by hand" }, anthropic: { apiKey: "new" } });
    const sent = { openai: { apiKey: "a" }, custom: { baseUrl: "typed" } };
    // The sender left `openai` as shown, so the edit in the file stays, as does the added
    // `anthropic`. The sender dropped `gemini` and changed `custom`, and both changes count.
    const expected = { openai: { apiKey: "by hand" }, anthropic: { apiKey: "new" }, custom: sent.custom };
    expect(await writeConfigKey("models", sent, shown)).toEqual(expected);
    expect(readConfig().models).toEqual(expected);
    await writeConfigKey("cloud", { enabled: true, workersUrl: "by hand" });
    const cloud = { enabled: false, workersUrl: "by hand" };
    // `workersUrl` is in neither the sent nor the shown section, so the sender can't have removed
    // it and it stays.
    expect(await writeConfigKey("cloud", { enabled: false }, { enabled: true })).toEqual(cloud);
  });

  it("keeps stored secrets that are hidden in the value", async () => {
    await init(noKeychain);
    const models = (...keys: unknown[]) => ({ openai: { apiKey: keys[0] }, gemini: { apiKey: keys[1] } });
    await writeConfigKey("studioToken", "s");
    await writeConfigKey("models", models("a", "b"));
    await writeConfigKey("cloud", { apiToken: "t" });

    expect(await writeConfigKey("studioToken", HIDDEN_SECRET)).toBe("s");
    // Only the hidden key is restored, to "a". The other one, typed as "c", replaces "b" in the
    // same write.
    expect(await writeConfigKey("models", models(HIDDEN_SECRET, "c"))).toEqual(models("a", "c"));
    // The placeholder doesn't go to the token store. Without a keychain the token is in this
    // section of the file, so it has to be carried over there, yet still be left out of the
    // result.
    expect(await writeConfigKey("cloud", { enabled: true, apiToken: HIDDEN_SECRET })).toEqual({
      enabled: true,
    });
    expect([getBrainToken(), readConfig().cloud]).toEqual(["t", { enabled: true, apiToken: "t" }]);
    // If nothing is stored, the placeholder must not become the secret.
    expect(await writeConfigKey("teamworkApiKey", HIDDEN_SECRET)).toBeUndefined();
    expect(readConfig()).not.toHaveProperty("teamworkApiKey");
  });
});
