import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { holdsSecret, replaceSecrets, stripConfigTokens, withoutSecrets } from "./secret-keys.js";

const config = {
  port: 1,
  studioToken: "s",
  cloud: { workersUrl: "w", apiToken: "t" },
  models: { providers: { openai: { apiKey: "k" }, custom: { baseUrl: "u", apiKey: "k" } } },
  lists: [{ apiKey: "k", name: "n" }],
};

it("withoutSecrets leaves out secrets at any depth", () => {
  expect(withoutSecrets(config)).toEqual({
    port: 1,
    cloud: { workersUrl: "w" },
    models: { providers: { openai: {}, custom: { baseUrl: "u" } } },
    lists: [{ name: "n" }],
  });
  expect(config.cloud.apiToken).toBe("t");
});

it("replaceSecrets puts something else in their place", () => {
  expect(replaceSecrets({ a: 1, apiKey: "k" }, () => "•••")).toEqual({ a: 1, apiKey: "•••" });
});

it.each([
  ["teamworkApiKey", "k", true],
  ["models", config.models, true],
  ["lists", config.lists, true],
  ["theme", "apiKey", false],
  ["cloud", { workersUrl: "w" }, false],
])("holdsSecret judges %s = %j", (key, value, expected) => {
  expect(holdsSecret(key, value)).toBe(expected);
});

it("stripConfigTokens takes out what the token store owns, and nothing else", () => {
  const section = { enabled: true, workersUrl: "w", mcpTransport: "http" as const };
  const stored = {
    ...defaultConfig(),
    cloudflareApiToken: "a",
    marrowbyIssuedToken: "b",
    marrowbyApiToken: "pasted",
    cloud: { ...section, apiToken: "c" },
  };
  stripConfigTokens(stored);
  expect(stored).toEqual({ ...defaultConfig(), marrowbyApiToken: "pasted", cloud: section });
});
