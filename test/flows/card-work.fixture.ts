import { access } from "node:fs/promises";
import { join } from "node:path";
import { expect } from "vitest";
import type { Isolation } from "../../common/records/board.js";
import { defaultConfig } from "../../common/records/default-config.js";
import type { ProjectMeta } from "../../common/records/project.js";
import type { AgentsContext } from "../../server/agents/context.js";
import { createWorktree } from "../../server/agents/git/worktrees.js";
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
  work(orders: string[]): Promise<StartedCard>;
  /** Adds a card whose agent is gone, with its worktree or in the project's own folder. */
  leave(isolation?: Isolation): Promise<StartedCard>;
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
  /** False has agents run in terminals of this process, as on a machine without tmux. */
  tmux?: boolean;
}

class TerminalsWithoutTmux extends TerminalManager {
  override spawn(...[id, command, args, options]: Parameters<TerminalManager["spawn"]>) {
    return super.spawn(id, command, args, { ...options, useTmux: false });
  }
}

/** A project whose repositories have a remote, and which pushes what it completes. */
export async function openCardPlace(options: CardPlaceOptions = {}): Promise<CardPlace> {
  const { files = { "a.txt": "one\n", "b.txt": "one\n" }, repos = [], project = {}, tmux = true } = options;
  const place = openPlace({ ...options.place, apply: true });
  const folder = join(place.root, "shop");
  for (const at of repos.length > 0 ? repos.map((repo) => join(folder, repo)) : [folder]) {
    await makeRepo({ at, origin: true, files });
  }

  const config = defaultConfig();
  const ctx: AgentsContext = {
    ...createServerContext(config),
    ...createServices(config),
    terminalManager: tmux ? new TerminalManager() : new TerminalsWithoutTmux(),
    port: 0,
  };
  place.onClose(async () => {
    await ctx.terminalManager.killAll();
    await auditSettled();
  });
  const { id } = await ctx.registry.add(folder, "Shop");
  await ctx.registry.updateMeta(id, { pushOnComplete: true, ...project });
  const slug = (await ctx.registry.resolveSlug(id)) ?? id;
  const addCard = async (prompt: string, isolation: Isolation) => {
    const board = await ctx.getBoardManager(slug);
    const card = { title: "Login", prompt, columnId: "review", isolation, baseRef: "main" };
    return board.createCard(repos.length > 0 ? { ...card, repos: [...repos] } : card);
  };

  return {
    place,
    ctx,
    folder,
    slug,
    async work(orders) {
      const { id } = await addCard(orders.join("\n"), "worktree");
      const turns = turnsOver(place);
      const { workspacePath } = await startSession(ctx, { slug, cardId: id });
      await expect.poll(() => turnsOver(place), { timeout: 30_000 }).toBeGreaterThan(turns);
      return { id, workspace: workspacePath };
    },
    async leave(isolation = "worktree") {
      const { id } = await addCard("Work", isolation);
      const workspace = isolation === "worktree" ? await createWorktree(folder, id, "main") : folder;
      await (await ctx.getSessionManager(slug)).create(id, workspace);
      return { id, workspace };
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
