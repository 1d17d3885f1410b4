/*
 * Prepares two machines of one team, Ann's and Bob's, that share one test cloud and one repository
 * for designs. The cloud and the repository are opened first, because their addresses go into each
 * machine's setup. Each machine is then prepared on disk from inside the test's own process, and a
 * server runs on it only once start() is called. That preparation depends on environment
 * variables, which the whole process shares, so the machines are prepared one after the other and
 * the stubs are removed when the test finishes.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { createWorktree } from "../../server/agents/worktrees/worktrees.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { ensureDesignDnaProject } from "../../server/sites/designs/design-project.js";
import { loadConfig } from "../../server/store/config.js";
import { getDesignDnaRepoDir } from "../../server/store/paths.js";
import { changeMeta } from "../../server/store/projects/project-metas.js";
import {
  type Api,
  apiOf,
  type DesignHost,
  makeRepo,
  openDesignHost,
  openGitHub,
  openSandbox,
  openTeamCloud,
  type RunningServer,
  type Sandbox,
  startServer,
  type TeamCloud,
} from "../bench/index.js";

const REPO = "acme/designs";

/** A machine of the team with its server. It has the shared projects "shop" and "blog", and one for designs. */
export interface TeamMachine {
  name: string;
  /** The cloud recognises the machine's user by this token. */
  token: string;
  sandbox: Sandbox;
  /** The folder of "shop". */
  folder: string;
  /**
   * Like url, this throws until start() has finished for the first time.
   */
  api: Api;
  /** The address of the page. */
  url: string;
  /** Adds a card to "vediza-dav" whose agent has made this page. */
  addDesign(title: string, page: string): Promise<string>;
  /** Kills the server, like a crash. */
  kill: RunningServer["kill"];
  start(): Promise<void>;
}

export interface MachineTeam {
  cloud: TeamCloud;
  host: DesignHost;
  /** The repository that contains all designs. */
  designs: string;
  ann: TeamMachine;
  bob: TeamMachine;
}

export async function openMachineTeam(): Promise<MachineTeam> {
  const cloud = await openTeamCloud();
  const host = await openDesignHost(cloud);
  const designs = await openGitHub(openSandbox()).addRepo(REPO);
  cloud.tokens.add("bob-token");
  // Ann uses the cloud's own token. Any other accepted token counts as Bob, so a third machine
  // would need a change here.
  cloud.handle("GET /api/whoami", ({ token }) => ({ json: { name: token === cloud.token ? "Ann" : "Bob" } }));
  // A taken slug gets a 422. Object() turns an absent body into an empty object, so reading the
  // slug can't throw.
  cloud.handle("POST /api/projects", ({ body }) => {
    const isTaken = cloud.projects.has(String(Object(body).slug));
    return isTaken ? { status: 422, json: { error: "Project already exists" } } : undefined;
  });
  for (const slug of ["shop", "blog"]) cloud.addProject(slug);
  addComments(cloud);
  // Registered before the first stub, so the environment is restored even if preparing a machine
  // throws.
  onTestFinished(() => void vi.unstubAllEnvs());
  // These two calls must not run in parallel: each switches the process to its own machine and
  // relies on that across its awaits.
  const ann = await openMachine({ cloud, designs }, "Ann", cloud.token);
  const bob = await openMachine({ cloud, designs }, "Bob", "bob-token");
  await Promise.all([ann.start(), bob.start()]);
  return { cloud, host, designs, ann, bob };
}

async function openMachine(
  { cloud, designs }: Pick<MachineTeam, "cloud" | "designs">,
  name: string,
  token: string,
): Promise<TeamMachine> {
  const sandbox = openSandbox();
  /** Switches the test's own process to this machine. It can only use one at a time. */
  const use = () => {
    for (const [variable, value] of Object.entries(sandbox.env)) vi.stubEnv(variable, value);
  };
  use();
  // The link leads two folders above the designs repository, so both machines reach the same one
  // through their own "github" folder.
  symlinkSync(dirname(dirname(designs)), join(sandbox.root, "github"));
  const config = {
    cloud: { enabled: true, workersUrl: cloud.url, apiToken: token },
    dnaRepo: REPO,
    showcase: { enabled: true, crossMachineSync: true },
  };
  // Has to be on disk before loadConfig() reads it in the next statement.
  writeFileSync(join(sandbox.dataDir, "config.json"), JSON.stringify(config));
  const { registry, getBoardManager } = createServerContext(await loadConfig());
  for (const project of ["Shop", "Blog"]) {
    const repo = await makeRepo({ sandbox, at: join(sandbox.home, project) });
    writeFileSync(join(repo, "CLAUDE.md"), "Be brief.\n");
    await registry.add(repo, project);
    const binding = { cloudSynced: true, cloudBrain: cloud.url };
    await changeMeta(project.toLowerCase(), (meta) => void Object.assign(meta, binding));
  }
  const board = await getBoardManager(await ensureDesignDnaProject(registry));
  let server: RunningServer | undefined;
  // Looks the server up at each use. After kill() and start(), api and url therefore belong to the
  // new server.
  const running = () => {
    if (!server) throw new Error(`The server of ${name} is not started`);
    return server;
  };
  return {
    ...{ name, token, sandbox, folder: join(sandbox.home, "Shop") },
    get api() {
      return apiOf(running());
    },
    get url() {
      return running().url;
    },
    async addDesign(title, page) {
      // Preparing Bob leaves the process switched to his machine, so Ann's designs need this.
      // Calls for different machines must not overlap.
      use();
      const card = { title, prompt: "", columnId: "backlog", baseRef: "dna-base" };
      const { id } = await board.createCard({ ...card, isolation: "worktree", dnaOutputSlug: "site" });
      // Creates the card's worktree without running an agent. The folder "site" has to match the
      // card's dnaOutputSlug.
      const output = join(await createWorktree(getDesignDnaRepoDir(), id, "dna-base"), "output", "site");
      mkdirSync(output, { recursive: true });
      writeFileSync(join(output, "index.html"), page);
      writeFileSync(join(output, "design-dna.yml"), "dna_hash: abc\n");
      return id;
    },
    kill: () => running().kill(),
    async start() {
      server = await startServer(sandbox);
    },
  };
}

/** Lets the cloud store comments on cards. */
function addComments(cloud: TeamCloud): void {
  const comments: { id: number; path: string; body: unknown; author_name: unknown; created_at: string }[] =
    [];
  let lastId = 0;
  cloud.handle("GET /api/projects/*/cards/*/comments", ({ path }) => ({
    json: comments.filter((comment) => comment.path === path),
  }));
  cloud.handle("POST /api/projects/*/cards/*/comments", ({ path, body }) => {
    const { body: text, authorName } = Object(body);
    // Ids count up across all cards and are not used again after a deletion.
    const id = ++lastId;
    comments.push({ id, path, body: text, author_name: authorName, created_at: new Date().toISOString() });
    return { json: { id } };
  });
  cloud.handle("DELETE /api/projects/*/cards/*/comments/*", ({ path }) => {
    // A deletion's path is the path the comment was posted to plus its id, so comment 3 is found
    // by a path ending in "/comments/3".
    const at = comments.findIndex((comment) => `${comment.path}/${comment.id}` === path);
    if (at < 0) return { status: 404, json: { error: "Not found" } };
    comments.splice(at, 1);
    return { json: { success: true } };
  });
}
