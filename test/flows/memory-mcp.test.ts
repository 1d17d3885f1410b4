/*
 * Runs the memory tool server as its own process against a test cloud and checks both sides: the
 * answers an agent gets and the requests the cloud receives. The setup writes the cloud's address
 * and token into the program's configuration before the process starts. Tests can rewrite that
 * section later, while the process is running, to see whether it notices.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openMcpClient, openSandbox, openTeamCloud, runProgram } from "../bench/index.js";

async function openMemory(options: string[] = []) {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  // Run first so that there is a config.json, which store reads and extends.
  await runProgram(sandbox, ["list"]);
  const path = join(sandbox.dataDir, "config.json");
  const section = { enabled: true, workersUrl: cloud.url, mcpTransport: "stdio", apiToken: cloud.token };
  // The cloud section is rebuilt from the defaults at each call, so values from an earlier call
  // don't carry over.
  const store = (more: object) => {
    const config = JSON.parse(readFileSync(path, "utf8"));
    writeFileSync(path, JSON.stringify({ ...config, cloud: { ...section, ...more } }));
  };
  store({});
  const agent = await openMcpClient(sandbox, ["memory-mcp", "--slug", "shop", ...options]);
  return { sandbox, cloud, agent, store };
}

it("lets an agent search and save memories, even after the token was replaced", async () => {
  const { cloud, agent, store } = await openMemory();
  cloud.handle("GET /api/projects/shop/memory/search", () => ({ json: { hits: [{ id: "m1" }] } }));
  cloud.handle("POST /api/projects/shop/memory", () => ({ json: { id: "m2" } }));
  cloud.handle("POST /api/memory", () => ({ json: { id: "m3" } }));
  // The limit is given as a string and still accepted. The cloud is then asked for 8 hits, not 5.
  expect(JSON.parse((await agent.callTool("search_memory", { query: "tax", limit: "5" })).text)).toEqual([
    { id: "m1" },
  ]);
  expect(cloud.requests.at(-1)?.query).toEqual({ q: "tax", limit: "8" });
  const entry = { type: "fact", title: "T", body: "B", group_id: null };
  expect(await agent.callTool("save_memory", entry)).toEqual({
    text: "Saved memory m2 (project).",
    isError: false,
  });
  // The entry named no scope, so "project" was filled in, while the null group_id is passed on
  // unchanged.
  expect(cloud.requests.at(-1)?.body).toEqual({ ...entry, scope: "project" });
  // The old token stops working while the agent's process keeps running, so the next save succeeds
  // only if the process picks up the new token from the file.
  cloud.tokens.clear();
  cloud.tokens.add("newer");
  store({ apiToken: "newer" });
  expect((await agent.callTool("save_memory", { ...entry, scope: "org" })).text).toBe(
    "Saved memory m3 (org).",
  );
  cloud.replace("POST /mcp/memory/shop", {
    json: { jsonrpc: "2.0", id: 1, result: { content: [{ type: "text", text: "in" }] } },
  });
  expect(await agent.callTool("scope_check", { work: "A cart" })).toEqual({ text: "in", isError: false });
  await agent.end();
});

it("offers the scope tools only to agents that may use them", async () => {
  const { agent } = await openMemory(["--no-scope"]);
  expect(await agent.request("tools/list")).toMatchObject({ tools: { length: 4 } });
  // Leaving the tool out of the list isn't enough, since an agent can still call it by name.
  expect(await agent.callTool("scope_check", { work: "x" })).toEqual({
    text: "The scope tools are not available to this agent.",
    isError: true,
  });
  await agent.end();
});

it("gives an editor the memory of the project that owns its folder, and exits without one", async () => {
  const { sandbox, cloud } = await openMemory();
  // Both folders end in "website", so the last part of the path can't tell which project owns one.
  const folders = ["a/website", "b/website"].map((name) => join(sandbox.home, name));
  for (const [index, name] of ["Website", "Bell website"].entries()) {
    mkdirSync(folders[index] ?? "", { recursive: true });
    await runProgram(sandbox, ["add", folders[index] ?? "", "--name", name]);
  }
  const bell = join(sandbox.dataDir, "projects/bell-website/meta.json");
  const meta = JSON.parse(readFileSync(bell, "utf8"));
  // Just the second project is marked as synced. The first exists locally too, yet doesn't count
  // as a project of the team.
  writeFileSync(bell, JSON.stringify({ ...meta, cloudSynced: true, cloudBrain: cloud.url }));

  const open = (folder = "") => ["memory-mcp", "--folder", folder, "--no-scope"];
  // The wildcard answers for whichever project is asked about, so it is the check of the path that
  // would reveal a wrong one.
  cloud.handle("GET /api/projects/*/memory/search", () => ({ json: { hits: [] } }));
  const editor = await openMcpClient(sandbox, open(folders[1]));
  await editor.callTool("search_memory", { query: "tax" });
  expect(cloud.requests.at(-1)?.path).toBe("/api/projects/bell-website/memory/search");
  expect(await runProgram(sandbox, open(folders[0]))).toMatchObject({
    stdout: "",
    stderr: `memory-mcp: no project of the team owns ${folders[0]}; exiting.\n`,
  });
});
