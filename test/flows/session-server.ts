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
  openPlace,
  type Place,
  type PlaceOptions,
  type RunningServer,
  startServer,
} from "../bench/index.js";

export interface SessionServer {
  api: Api;
  /** Kills the server, like a crash. */
  crash: RunningServer["kill"];
}

export interface Site {
  place: Place;
  /** The project's folder. */
  repo: string;
  addCard(input?: Partial<CardInput>): Promise<string>;
  board: BoardStore;
  card(id: string): Promise<Readonly<Card> | null>;
  record(id: string): Promise<Readonly<SessionRecord> | null>;
  serve(): Promise<SessionServer>;
}

/** Opens a project "site" in its own place. Its repository has a remote. */
export async function openSite(options: PlaceOptions & { repos?: readonly string[] } = {}): Promise<Site> {
  const place = openPlace({ ...options, apply: true });
  const repo = await makeSiteRepo(place, options.repos);
  const stores = createServerContext(await loadConfig());
  await stores.registry.add(repo, "Site");
  await stores.registry.updateMeta("site", { pushOnComplete: true });
  const board = await stores.getBoardManager("site");
  const sessions = await stores.getSessionManager("site");
  return {
    place,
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
      const server = await startServer(place);
      return {
        api: apiOf(server),
        crash: server.kill,
      };
    },
  };
}

async function makeSiteRepo(place: Place, repos?: readonly string[]): Promise<string> {
  if (!repos) return makeRepo({ place, origin: true });
  const folder = `${place.home}/site`;
  for (const name of repos) await makeRepo({ place, origin: true, at: `${folder}/${name}` });
  return folder;
}

/** Returns the prompts that agents have received, in order. */
export function promptsOf(place: Place): unknown[] {
  return agentLog(place.agentDir)
    .filter(({ event }) => event === "prompt")
    .map(({ text }) => text);
}

/**
 * Returns the starts of agents in terminals. Leaves out those in which the server only asks the agent program
 * something.
 */
export function startsOf(place: Place) {
  return agentLog(place.agentDir).filter(({ event, terminal }) => event === "start" && terminal === true);
}

/** Replaces tmux with a program that fails, because many machines have none. */
export function hideTmux(place: Place): void {
  const path = join(place.binDir, "tmux");
  writeFileSync(path, "#!/bin/sh\nexit 127\n");
  chmodSync(path, 0o755);
}

/** Waits until a card is in a column. The hooks of its agent move it there. */
export async function waitForColumn(site: Site, cardId: string, columnId: string): Promise<void> {
  await expect.poll(async () => (await site.card(cardId))?.columnId, { timeout: 30_000 }).toBe(columnId);
}
