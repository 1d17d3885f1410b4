import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { type MarrowbyService, openMarrowby, openMcpClient, openSandbox } from "../bench/index.js";

async function openProxy(marrowby: MarrowbyService, stored: object) {
  const sandbox = openSandbox();
  await writeFile(join(sandbox.dataDir, "config.json"), JSON.stringify(stored));
  // The variables are from the session's start, with the token of that time.
  const env = { MARROWBY_API_TOKEN: "ticket-token", VOXBURY_API_TOKEN: "brain-token" };
  return openMcpClient(sandbox, ["marrowby-mcp", "--url", `${marrowby.url}/mcp`], { env });
}

it("forwards Marrowby's tools unchanged, even after the token was replaced", async () => {
  const marrowby = await openMarrowby();
  const agent = await openProxy(marrowby, {
    marrowbyBaseUrl: marrowby.url,
    marrowbyApiToken: "older",
    marrowbyIssuedToken: "newer",
  });
  expect(await agent.request("tools/list")).toMatchObject({ tools: [{ name: "list_tags", owner: "time" }] });
  const call = { name: "list_tags", arguments: { a: 1 } };
  const result = { content: [{ type: "text", mood: "calm" }], extra: call };
  expect(await agent.request("tools/call", call)).toMatchObject(result);

  marrowby.tokens.clear();
  marrowby.tokens.add("newer");
  expect(await agent.request("tools/call", call)).toMatchObject(result);
  marrowby.tokens.clear();
  await expect(agent.request("tools/call", call)).rejects.toThrow(
    "Marrowby refused this session's token, and this machine stores no newer one.",
  );
  const { code, stderr } = await agent.end();
  expect(code).toBe(0);
  expect(stderr).toContain("marrowby-mcp: Marrowby refused the token; switched to the newer one");
});
