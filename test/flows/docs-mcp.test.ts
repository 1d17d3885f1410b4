/*
 * Checks the docs-mcp command as an agent sees it, by calling its tools through an MCP client and
 * comparing the answers. openDocs points the command's configuration at a test cloud and starts
 * one client for the whole test. The tests then change the cloud's replies and tokens between
 * calls, so the order of the calls matters.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openMcpClient, openSandbox, openTeamCloud, runProgram } from "../bench/index.js";

async function openDocs() {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  // A first run of the program leaves a config.json behind, which store needs to read.
  await runProgram(sandbox, ["list"]);
  const path = join(sandbox.dataDir, "config.json");
  // Replaces the cloud section and keeps the rest of the file. A later call changes the token
  // while the agent's process is running.
  const store = (apiToken: string) => {
    const section = { enabled: true, workersUrl: cloud.url, mcpTransport: "stdio", apiToken };
    writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, "utf8")), cloud: section }));
  };
  store(cloud.token);
  const candidates = [{ id: "npm/next@15.1.0", ecosystem: "npm", repo_url: "https://git.example/next" }];
  cloud.handle("POST /api/docs/resolve", () => ({ json: { candidates } }));
  return { cloud, store, agent: await openMcpClient(sandbox, ["docs-mcp"]) };
}

const question = { id: "npm/next@15.1.0", topic: "middleware" };
const said = (text: string) => ({ text, isError: false });

it("finds a library, waits for its documentation and reads it, even after the token was replaced", async () => {
  const { cloud, store, agent } = await openDocs();
  expect(await agent.callTool("resolve_library_id", { name: "next v15.1" })).toEqual(
    said("Candidates (pass an id to get_library_docs):\nnpm/next@15.1.0 — npm — https://git.example/next"),
  );
  // The version is cut off before the search: "next v15.1" is sent as "next".
  expect(cloud.requests.at(-1)?.body).toEqual({ name: "next" });

  const answers: object[] = [
    { status: "indexing", retryAfterMs: 12_400 },
    { status: "indexing" },
    { status: "ready", markdown: "# Middleware" },
    { status: "failed", error: "no such version" },
  ];
  // Each request takes the next answer from the list, so the four calls below must stay in this
  // order.
  cloud.handle("POST /api/docs/get", () => ({ json: answers.shift() }));
  const wait = (seconds: number) =>
    said(`Docs for npm/next@15.1.0 are being indexed; retry get_library_docs in ~${seconds}s.`);
  // 12,400 milliseconds are reported as 12 seconds. The second answer names no time, and the agent
  // is then told 20.
  expect(await agent.callTool("get_library_docs", question)).toEqual(wait(12));
  expect(await agent.callTool("get_library_docs", question)).toEqual(wait(20));
  // From here on the cloud knows only the new token, so the running process has to pick it up from
  // the file.
  cloud.tokens.clear();
  cloud.tokens.add("newer");
  store("newer");
  expect(await agent.callTool("get_library_docs", { ...question, tokens: 900 })).toEqual(
    said("# Middleware"),
  );
  expect(cloud.requests.at(-1)?.body).toEqual({ ...question, tokens: 900 });
  expect(await agent.callTool("get_library_docs", question)).toEqual({
    text: "Docs indexing failed for npm/next@15.1.0: no such version",
    isError: true,
  });
  await agent.end();
});

it("reads documentation from a cloud that has it behind a tool server, and reports errors", async () => {
  const { cloud, agent } = await openDocs();
  const content = [{ type: "text", text: "# From the tools" }];
  // This test has set no reply for /api/docs/get so far, so the text can come only from the tool
  // server.
  cloud.handle("POST /mcp/docs", () => ({ json: { jsonrpc: "2.0", id: 1, result: { content } } }));
  expect(await agent.callTool("get_library_docs", question)).toEqual(said("# From the tools"));
  // A web page in place of JSON must count as an error, although the tool server could still
  // answer.
  cloud.replace("POST /api/docs/get", { text: "<html>Sign in</html>" });
  expect(await agent.callTool("get_library_docs", question)).toMatchObject({ isError: true });
  cloud.tokens.clear();
  expect(await agent.callTool("resolve_library_id", { name: "next" })).toEqual({
    text: "Voxbury doesn't accept this computer's token. See Settings → Connections → Voxbury.",
    isError: true,
  });
  await agent.end();
});
