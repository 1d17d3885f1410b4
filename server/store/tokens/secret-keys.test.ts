/*
 * Checks that secrets are found by their key at any depth, through records and lists, and that the
 * list of secret keys keeps up with the configuration's schema.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { appConfigSchema } from "../../../common/records/config.js";
import { holdsSecret, isSecretConfigKey, replaceSecrets, withoutSecrets } from "./secret-keys.js";

const config = {
  port: 1,
  studioToken: "s",
  cloud: { workersUrl: "w", apiToken: "t" },
  models: { providers: { openai: { apiKey: "k" }, custom: { baseUrl: "u", apiKey: "k" } } },
  lists: [{ apiKey: "k", name: "n" }],
};

it("withoutSecrets removes secrets at any depth", () => {
  expect(withoutSecrets(config)).toEqual({
    port: 1,
    cloud: { workersUrl: "w" },
    models: { providers: { openai: {}, custom: { baseUrl: "u" } } },
    lists: [{ name: "n" }],
  });
  // The input must keep its secrets, because the functions return a copy.
  expect(config.cloud.apiToken).toBe("t");
});

it("replaceSecrets replaces them with another value", () => {
  expect(replaceSecrets({ a: 1, apiKey: "k" }, () => "•••")).toEqual({ a: 1, apiKey: "•••" });
});

// The `theme` row shows that only key names count: a value that reads "apiKey" is no secret.
it.each([
  ["teamworkApiKey", "k", true],
  ["models", config.models, true],
  ["lists", config.lists, true],
  ["theme", "apiKey", false],
  ["cloud", { workersUrl: "w" }, false],
])("holdsSecret checks %s = %j", (key, value, expected) => {
  expect(holdsSecret(key, value)).toBe(expected);
});

it("knows each setting whose name says that it is a secret", () => {
  const schema = JSON.stringify(z.toJSONSchema(appConfigSchema));
  const names = [...schema.matchAll(/"(\w*(?:key|token|secret|password))":/gi)].map(([, name = ""]) => name);
  // Without this, a pattern that matches nothing would let the next check pass on an empty list.
  expect(names).toContain("clockifyApiKey");
  expect(names.filter((name) => !isSecretConfigKey(name))).toEqual([]);
});
