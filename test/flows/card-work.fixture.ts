import { access } from "node:fs/promises";
import { join } from "node:path";
import { expect } from "vitest";
import type { Card } from "../../common/records/board.js";
import { defaultConfig } from "../../common/records/default-config.js";
import type { ProjectMeta } from "../../common/records/project.js";
import type { AgentsContext } from "../../server/agents/context.js";
import { startSession } from "../../server/agents/session/start-session.js";
import { TerminalManager } from "../../server/agents/terminal/terminal-manager.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { createServices } from "../../server/boot/services.js";
import { auditSettled } from "../../server/store/cloud/audit.js";
import {
  agentLog,
  git,
  makeRepo,
  openPlace,
  type Place,
  type PlaceOptions,
  type RepoOptions,
} from "../bench/index.js";

/** A project in a place of its own, and the program's parts that work on its cards. */
export interface CardPlace {
  place: Place;
  ctx: AgentsContext;
  /** The project's folder. */
  folder: string;
  slug: string;
  /** Adds a card and lets its agent carry out the orders. */
  work(orders: string[], card?: Partial<Card>): Promise<StartedCard>;
}

export interface StartedCard {
  id: string;
  workspace: string;
}

export interface CardPlaceOptions {
  files?: RepoOptions["files"];
  /** Names of repositories side by side, in place of the only one. */
  repos?: readonly string[];
  project?: Partial<ProjectMeta>;
  place?: PlaceOptions;
}

/** A project whose repositories have a remote, and which pushes what it completes. */
export async function openCardPlace(options: CardPlaceOptions = {}): Promise<CardPlace> {
  const { files = { "a.txt": "one\n", "b.txt": "one\n" }, repos = [], project = {} } = options;
  const place = openPlace({ ...options.place, apply: true });
  const folder = join(place.root, "shop");
  for (const at of repos.length > 0 ? repos.map((repo) => join(folder, repo)) : [folder]) {
    await makeRepo({ at, origin: true, files });
  }

  const config = defaultConfig();
  const ctx: AgentsContext = {
    ...createServerContext(config),
    ...createServices(config),
    terminalManager: new TerminalManager(),
    port: 0,
  };
  place.onClose(async () => {
    await ctx.terminalManager.killAll();
    await auditSettled();
  });
  const { id } = await ctx.registry.add(folder, "Shop");
  await ctx.registry.updateMeta(id, { pushOnComplete: true, ...project });
  const slug = (await ctx.registry.resolveSlug(id)) ?? id;

  return {
    place,
    ctx,
    folder,
    slug,
    async work(orders, card = {}) {
      const board = await ctx.getBoardManager(slug);
      const { id } = await board.createCard({
        title: "Login",
        prompt: orders.join("\n"),
        columnId: "backlog",
        isolation: "worktree",
        baseRef: "main",
        ...(repos.length > 0 && { repos: [...repos] }),
      });
      if (Object.keys(card).length > 0) await board.updateCard(id, card);
      const turns = turnsOver(place);
      const { workspacePath } = await startSession(ctx, { slug, cardId: id });
      await expect.poll(() => turnsOver(place), { timeout: 30_000 }).toBeGreaterThan(turns);
      return { id, workspace: workspacePath };
    },
  };
}

/** How many turns the place's agents have ended. */
export function turnsOver(place: Place): number {
  return agentLog(place.agentDir).filter(({ event }) => event === "turn-end").length;
}

export function promptsOf(place: Place): string[] {
  return agentLog(place.agentDir)
    .filter(({ event }) => event === "prompt")
    .map(({ text }) => String(text));
}

/** Another clone of a repository's remote, where somebody else works. */
export async function colleagueOf(place: Place, repo: string): Promise<string> {
  const clone = join(place.tmpDir, "colleague");
  await git(place.tmpDir, "clone", "--quiet", await git(repo, "remote", "get-url", "origin"), clone);
  return clone;
}

export function isThere(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
