import { onTestFinished, vi } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { SessionState } from "../../../common/records/session.js";
import {
  makeRepo,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { changeMeta } from "../../store/projects/project-metas.js";
import type { OpenedContext } from "../create-server-context.js";
import { createServerContext } from "../create-server-context.js";
import { runMaintenanceTick } from "./tick.js";

export const slug = "site";

/** A project with a repository, and the context of a server that isn't running, for tests of the maintenance. */
export interface MaintenanceSite {
  sandbox: Sandbox;
  ctx: OpenedContext;
  repo: string;
  addCard(changes?: Partial<Card>): Promise<string>;
  addSession(cardId: string, state: SessionState, workspace?: string): Promise<void>;
  record(cardId: string): ReturnType<Awaited<ReturnType<OpenedContext["getSessionManager"]>>["get"]>;
  card(cardId: string): Promise<Readonly<Card> | null>;
  /** Runs maintenance passes and waits until they are complete, even on a slow machine. */
  tick(count?: number): Promise<void>;
  /** Moves the project's board to a team cloud. */
  joinCloud(): Promise<TeamCloud>;
}

export async function openMaintenanceSite(): Promise<MaintenanceSite> {
  const sandbox = openSandbox({ apply: true });
  const repo = await makeRepo({ sandbox });
  const ctx = createServerContext(defaultConfig());
  sandbox.onClose(() => ctx.terminalManager.killAll());
  await ctx.registry.add(repo, "Site");
  const board = () => ctx.getBoardManager(slug);
  const sessions = await ctx.getSessionManager(slug);
  return {
    sandbox,
    ctx,
    repo,
    async addCard(changes = {}) {
      const input = { title: "Login", prompt: "", columnId: "in-progress", isolation: "worktree" } as const;
      const { id } = await (await board()).createCard({ ...input, baseRef: "main", autoReview: false });
      if (Object.keys(changes).length > 0) await (await board()).updateCard(id, changes);
      return id;
    },
    async addSession(cardId, state, workspace = repo) {
      await sessions.create(cardId, workspace);
      await sessions.setState(cardId, state);
    },
    record: (cardId) => sessions.get(cardId),
    card: async (cardId) => (await board()).getCard(cardId),
    async tick(count = 1) {
      for (let left = count; left > 0; left -= 1)
        await runMaintenanceTick(ctx, undefined, { longestMs: 60_000 });
    },
    async joinCloud() {
      const cloud = await openTeamCloud();
      vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
      onTestFinished(() => void vi.unstubAllEnvs());
      cloud.addProject(slug);
      ctx.config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
      await changeMeta(
        slug,
        (meta) => void Object.assign(meta, { cloudSynced: true, cloudBrain: cloud.url }),
      );
      await ctx.evictBoardManager(slug);
      return cloud;
    },
  };
}
