import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import type { Card } from "../../common/records/board.js";
import type { SessionRecord } from "../../common/records/session.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import type { BoardStore, CardInput } from "../../server/store/board/board-store.js";
import { loadConfig } from "../../server/store/config.js";
import {
  type Api,
  agentLog,
  apiOf,
  makeRepo,
  openSandbox,
  type RunningServer,
  type Sandbox,
  type SandboxOptions,
  startServer,
} from "../bench/index.js";

export interface SessionServer {
  api: Api;
  /** Kills the server, like a crash. */
  crash: RunningServer["kill"];
}

export interface Site {
  sandbox: Sandbox;
  /** The project's folder. */
  repo: string;
  addCard(input?: Partial<CardInput>): Promise<string>;
  board: BoardStore;
  card(id: string): Promise<Readonly<Card> | null>;
  record(id: string): Promise<Readonly<SessionRecord> | null>;
  serve(): Promise<SessionServer>;
}

/** Opens a project "site" in its own sandbox. Its repository has a remote. */
export async function openSite(options: SandboxOptions & { repos?: readonly string[] } = {}): Promise<Site> {
  const sandbox = openSandbox({ ...options, apply: true });
  const repo = await makeSiteRepo(sandbox, options.repos);
  const stores = createServerContext(await loadConfig());
  await stores.registry.add(repo, "Site");
  await stores.registry.updateMeta("site", { pushOnComplete: true });
  const board = await stores.getBoardManager("site");
  const sessions = await stores.getSessionManager("site");
  return {
    sandbox,
    repo,
    async addCard(input = {}) {
      const { id } = await board.createCard({
        title: "Fix the login",
        prompt: "reply: Fixed.",
        columnId: "backlog",
        isolation: "worktree",
        baseRef: "main",
        autoReview: true,
        ...input,
      });
      return id;
    },
    board,
    card: (id) => board.getCard(id),
    record: (id) => sessions.get(id),
    async serve() {
      const server = await startServer(sandbox);
      return {
        api: apiOf(server),
        crash: server.kill,
      };
    },
  };
}

async function makeSiteRepo(sandbox: Sandbox, repos?: readonly string[]): Promise<string> {
  if (!repos) return makeRepo({ sandbox, origin: true });
  const folder = `${sandbox.home}/site`;
  for (const name of repos) await makeRepo({ sandbox, origin: true, at: `${folder}/${name}` });
  return folder;
}

/** Returns the prompts that agents have received, in order. */
export function promptsOf(sandbox: Sandbox): unknown[] {
  return agentLog(sandbox.agentDir)
    .filter(({ event }) => event === "prompt")
    .map(({ text }) => text);
}

/**
 * Returns the starts of agents in terminals. Leaves out those in which the server only asks the agent program
 * something.
 */
export function startsOf(sandbox: Sandbox) {
  return agentLog(sandbox.agentDir).filter(({ event, terminal }) => event === "start" && terminal === true);
}

/** Replaces tmux with a program that fails, because many machines have none. */
export function hideTmux(sandbox: Sandbox): void {
  const path = join(sandbox.binDir, "tmux");
  writeFileSync(path, "#!/bin/sh\nexit 127\n");
  chmodSync(path, 0o755);
}

/** Waits until a card is in a column. The hooks of its agent move it there. */
export async function waitForColumn(site: Site, cardId: string, columnId: string): Promise<void> {
  await expect.poll(async () => (await site.card(cardId))?.columnId, { timeout: 30_000 }).toBe(columnId);
}
