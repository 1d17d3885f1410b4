import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  type Api,
  apiOf,
  makeRepo,
  openSandbox,
  openTeamCloud,
  runProgram,
  type Sandbox,
  type SandboxOptions,
  startServer,
  type TeamCloud,
} from "../bench/index.js";

export interface CoworkSite {
  sandbox: Sandbox;
  /** The path of a repository that belongs to the user. */
  own: string;
  cloud: TeamCloud;
  serve(): Promise<{ api: Api; url: string; stop(): Promise<unknown>; kill(): Promise<unknown> }>;
}

/**
 * Opens a team member's machine. Its git settings would break commits by Plenara: they require a signature, and a hook
 * refuses every commit.
 */
export async function openCowork(options?: SandboxOptions): Promise<CoworkSite> {
  const sandbox = openSandbox(options);
  // Created before those git settings exist, because they would refuse its first commit.
  const own = await makeRepo({ sandbox, at: `${sandbox.home}/own` });
  const cloud = await openTeamCloud();
  const hooks = join(sandbox.home, "hooks");
  mkdirSync(hooks);
  writeFileSync(join(hooks, "pre-commit"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  const rules = `[core]\n\thooksPath = ${hooks}\n\texcludesFile = ${hooks}/ignored\n[commit]\n\tgpgSign = true\n`;
  appendFileSync(join(sandbox.home, ".gitconfig"), rules);
  writeFileSync(join(hooks, "ignored"), "*.md\n");
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  return {
    sandbox,
    own,
    cloud,
    async serve() {
      const server = await startServer(sandbox);
      const api = apiOf(server);
      return { api, url: server.url, stop: server.stop, kill: server.kill };
    },
  };
}
