/*
 * Sets up an organization that keeps its designs in a shared repository, with any number of
 * machines that belong to it. openDesignTeam creates the cloud, the design host and the repository
 * once; openMachine then gives each machine its own sandbox and configuration, connected to all
 * three. Cards are written through the stores directly, so designs can be added without a running
 * server, and serve starts one on the same sandbox.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Card } from "../../common/records/board.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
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

/**
 * Has to match the slug that the registry derives from "Vediza DAV", because openMachine looks up
 * the board with it.
 */
export const slug = "vediza-dav";

export interface DesignTeam {
  cloud: TeamCloud;
  host: DesignHost;
  github: ReturnType<typeof openGitHub> & { repo: string; name: string };
  /** Opens a machine. With another token, it belongs to a colleague. */
  openMachine(token?: string): Promise<DesignMachine>;
}

/**
 * A sandbox with one registered project, on whose board the designs are placed.
 */
export interface DesignMachine {
  sandbox: Sandbox;
  serve(): Promise<{ api: Api; server: RunningServer }>;
  /** Adds a card whose agent has written these files. */
  addDesign(title: string, files: Record<string, string>, more?: Partial<Card>): Promise<string>;
}

/** Opens an organization that publishes designs, and keeps them in its own repository. */
export async function openDesignTeam(): Promise<DesignTeam> {
  const cloud = await openTeamCloud();
  const host = await openDesignHost(cloud);
  const github = openGitHub(openSandbox());
  const repo = await github.addRepo(REPO);
  return {
    cloud,
    host,
    github: { ...github, repo, name: REPO },
    async openMachine(token = cloud.token) {
      const sandbox = openSandbox({ apply: true });
      // Drops the last two parts of the repository's path and links the folder above them, so all
      // machines work with the same repository.
      symlinkSync(dirname(dirname(repo)), join(sandbox.root, "github"));
      const config = {
        cloud: { enabled: true, workersUrl: cloud.url, apiToken: token },
        dnaRepo: REPO,
        showcase: { enabled: true, crossMachineSync: true },
      };
      // The file has to be written before loadConfig reads it on the next line.
      writeFileSync(join(sandbox.dataDir, "config.json"), JSON.stringify(config));
      const stores = createServerContext(await loadConfig());
      await stores.registry.add(await makeRepo({ sandbox }), "Vediza DAV");
      const board = await stores.getBoardManager(slug);
      return {
        sandbox,
        async serve() {
          const server = await startServer(sandbox);
          return {
            api: apiOf(server),
            server,
          };
        },
        async addDesign(title, files, more = {}) {
          const input = { title, prompt: "reply: Done.", columnId: "backlog", baseRef: "main" };
          const { id } = await board.createCard({ ...input, isolation: "worktree" });
          // The slug names the folder that the files go into below. Values in more come last and
          // win, but another dnaOutputSlug there would not move the files.
          await board.updateCard(id, { dnaOutputSlug: "site", ...more });
          const output = join(sandbox.worktreeDir, id, "output", "site");
          for (const [path, text] of Object.entries(files)) {
            // A path may contain folders, which have to exist before the file is written.
            mkdirSync(dirname(join(output, path)), { recursive: true });
            writeFileSync(join(output, path), text);
          }
          return id;
        },
      };
    },
  };
}
