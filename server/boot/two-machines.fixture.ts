import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import {
  git,
  makeRepo,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  type TeamCloud,
} from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import { changeMeta } from "../store/projects/project-metas.js";
import { createServerContext, type OpenedContext } from "./create-server-context.js";
import { runMaintenanceTick } from "./maintenance/tick.js";

/**
 * A machine of the team with the shared projects "shop" and "blog". Only one machine is active at a time, because this
 * process plays both.
 */
export interface Machine {
  ctx: OpenedContext;
  app: ReturnType<typeof createAppCaller>;
  sandbox: Sandbox;
  tick(): Promise<void>;
  /** Makes this process work as this machine from now on. */
  use(): void;
  /** Replaces the machine's server with a new one. */
  restart(): void;
}

/** Opens Ann's and Bob's machines on one team cloud. Bob's is active first. */
export async function openTwoMachines(): Promise<{ cloud: TeamCloud; a: Machine; b: Machine }> {
  const cloud = await openTeamCloud();
  cloud.tokens.add("bob-token");
  cloud.handle("GET /api/whoami", ({ token }) => ({ json: { name: token === cloud.token ? "Ann" : "Bob" } }));
  for (const name of ["shop", "blog"]) cloud.addProject(name);
  onTestFinished(() => void vi.unstubAllEnvs());
  return {
    cloud,
    a: await openMachine(cloud, "Ann", cloud.token),
    b: await openMachine(cloud, "Bob", "bob-token"),
  };
}

async function openMachine(cloud: TeamCloud, person: string, token: string): Promise<Machine> {
  const sandbox = openSandbox({ apply: true, env: { VOXBURY_API_TOKEN: token } });
  const open = () => {
    const config = defaultConfig();
    config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
    const ctx = createServerContext(config);
    sandbox.onClose(() => ctx.terminalManager.killAll());
    return { ctx, app: createAppCaller(ctx) };
  };
  const machine: Machine = {
    ...open(),
    sandbox,
    tick: () => runMaintenanceTick(machine.ctx, undefined, { longestMs: 60_000 }),
    use() {
      for (const [name, value] of Object.entries(sandbox.env)) vi.stubEnv(name, value);
    },
    restart: () => void Object.assign(machine, open()),
  };
  machine.use();
  for (const name of ["Shop", "Blog"]) {
    const repo = await makeRepo({ sandbox, at: join(sandbox.home, name) });
    await git(repo, "config", "user.name", `${person} of git`);
    await machine.ctx.registry.add(repo, name);
    const binding = { cloudSynced: true, cloudBrain: cloud.url };
    await changeMeta(name.toLowerCase(), (meta) => void Object.assign(meta, binding));
  }
  return machine;
}
