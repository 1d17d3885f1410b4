/*
 * Checks the setup rules that work without rendering: reading a custom MCP server and an endpoint
 * from typed text, the model choices, the badges and the start action. Most tests are tables, in
 * which a row holds the input and the expected result.
 */
import { expect, it } from "vitest";
import { type FocusSession, focusSessionSchema } from "../../../common/records/focus-session.js";
import { customMcpServer, mcpServerText, modelChoicesWith, subagentModelChoices } from "./choices.js";
import { endpointOf } from "./endpoint-text.js";
import { setupBadges, startAction } from "./not-running.js";

// The command is split at any run of spaces or tabs: the first word becomes the command and the
// rest its args.
it.each([
  [
    "stdio",
    " a ",
    "  npx   -y\tserver ",
    { name: "a", command: "npx", args: ["-y", "server"] },
    "a · npx -y server",
  ],
  ["http", "b", " http://host/mcp ", { name: "b", url: "http://host/mcp", args: [] }, "b · http://host/mcp"],
] as const)("accepts a custom server by %s", (transport, name, target, expected, text) => {
  const server = customMcpServer({ name, transport, target }, []);
  expect(server).toMatchObject({ transport, ...expected });
  expect(server && mcpServerText(server)).toBe(text);
  // The same input is refused once its server is in the list.
  expect(customMcpServer({ name, transport, target }, server ? [server] : [])).toBeNull();
  // A target of only spaces counts as empty.
  expect(customMcpServer({ name, transport, target: " " }, [])).toBeNull();
});

// Both lists are called with a model they don't contain, which must come last with its value as
// its label.
it("offers each model once, including a stored one that isn't in the list", () => {
  for (const choices of [modelChoicesWith("own"), subagentModelChoices("own")]) {
    const values = choices.map(({ value }) => value);
    // A set drops duplicates, so equal sizes prove that no value occurs twice.
    expect(new Set(values).size).toBe(values.length);
    expect(choices.at(-1)).toEqual({ value: "own", label: "own" });
  }
  // Without a stored model, the first choice has an empty value, which the form stores as null.
  expect(subagentModelChoices().slice(0, 2)).toEqual([
    { value: "", label: "Each agent's own, else the session's" },
    { value: "haiku", label: "Haiku (latest)" },
  ]);
});

// The lines are base URL, model and an optional key, with spaces around them ignored. A blank
// model gives null, even if a key follows it.
it.each([
  ["http://host/v1\nllama\n", { baseUrl: "http://host/v1", model: "llama" }],
  [" http://host/v1 \n llama\nkey", { baseUrl: "http://host/v1", model: "llama", apiKey: "key" }],
  ["http://host/v1\n \nkey", null],
  ["", null],
])("reads the endpoint from %j", (text, endpoint) => {
  expect(endpointOf(text)).toEqual(endpoint);
});

/**
 * The schema fills in the other fields, so a row names only what it tests. The first badge row
 * therefore also pins the default model.
 */
const aSession = (fields: Partial<FocusSession>) =>
  focusSessionSchema.parse({ id: "s", createdAt: "", updatedAt: "", ...fields });
const server = { name: "db", transport: "stdio" as const, command: "db", args: [], env: {}, headers: {} };

// The labels are compared as a whole array, so their order counts too. The two MCP servers are one
// detected and one custom. The local row has a skill to show that it is left out.
it.each<[string, Partial<FocusSession>, string[]]>([
  ["as it is at first", {}, ["opus-5-5", "asks permission"]],
  [
    "with everything",
    {
      model: "claude-sonnet-4-20250514",
      effort: "max",
      subagentModel: "claude-haiku-5-5",
      subagentModelForce: true,
      skills: ["a"],
      detectedMcp: ["b"],
      mcpServers: [server],
      frontloadedContext: "Never push.",
      dangerouslySkipPermissions: true,
    },
    [
      "sonnet-4",
      "effort max",
      "subagents haiku-5-5, all",
      "1 skill",
      "2 MCP servers",
      "front-loaded context",
      "skips permissions",
    ],
  ],
  ["without an endpoint", { runtime: "local", skills: ["a"] }, ["local LLM not configured"]],
  ["with an endpoint", { runtime: "local", localLlm: { baseUrl: "u", model: "llama" } }, ["local LLM llama"]],
])("describes a setup %s", (_, fields, labels) => {
  expect(setupBadges(aSession(fields)).map(({ label }) => label)).toEqual(labels);
});

// The last two rows pass true for canResume, to show that the runtime and the template flag
// outweigh it.
it.each([
  [{}, false, "spawn"],
  [{}, true, "resume"],
  [{ runtime: "local" }, true, "spawn"],
  [{ isTemplate: true }, true, "hidden"],
] as const)("offers for %o, resumable: %s, the action %s", (fields, canResume, action) => {
  expect(startAction(aSession(fields), canResume)).toBe(action);
});
