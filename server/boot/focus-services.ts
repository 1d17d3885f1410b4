import { join } from "node:path";
import {
  type FocusCardLink,
  type FocusMcpServer,
  type FocusSession,
  MAX_CLIP_CHARS,
} from "../../common/records/focus-session.js";
import { boardMcpServerEntry } from "../agents/agent/mcp-entries.js";
import { tmuxSocket } from "../agents/terminal/tmux.js";
import type { ServerContext } from "../api/context.js";
import type { FocusWorkspaceNeeds } from "../focus/live/focus-workspace.js";
import type { FocusManagerNeeds } from "../focus/manager/focus-manager.js";
import { once } from "../lib/once.js";
import { cliInvocation, hasCliCommand } from "../lib/self-invocation.js";
import { getFocusSessionDir } from "../store/paths.js";

type FocusServices = Pick<ServerContext, "getFocusStore" | "getFocusManager" | "getFocusWorkspace">;

/**
 * Creates the services of the Focus workspace, and gives them what they need from the rest of the server. Loads a
 * module only when it is first used.
 */
export function createFocusServices(context: () => ServerContext): FocusServices {
  return {
    getFocusStore: once(async () => {
      const { FocusSessionStore } = await import("../focus/store/focus-session-store.js");
      return new FocusSessionStore();
    }),
    getFocusWorkspace: once(async () => {
      const { FocusWorkspace } = await import("../focus/live/focus-workspace.js");
      return new FocusWorkspace(await workspaceNeeds(context()));
    }),
    getFocusManager: once(async () => {
      const { FocusManager } = await import("../focus/manager/focus-manager.js");
      return new FocusManager(await managerNeeds(context()));
    }),
  };
}

async function workspaceNeeds(ctx: ServerContext): Promise<FocusWorkspaceNeeds> {
  const { KeepAwake } = await import("../focus/running/keep-awake.js");
  const keepAwake = new KeepAwake();
  return {
    terminal: ctx.terminalManager,
    snapshotDirFor: (id) => join(getFocusSessionDir(id), "snapshots"),
    lockFiles: () => ctx.config.editor?.lockFilesDuringTurns !== false,
    keepAwake: (on) => keepAwake.set(on && ctx.config.editor?.keepAwakeDuringTurns !== false),
    onClaudeCopy: (id, chars, to) => void keepCopy(ctx, id, { chars, to }).catch(() => undefined),
    async followConversation(id) {
      const { followConversation } = await import("../focus/manager/conversations.js");
      return followConversation(await ctx.getFocusStore(), id).catch(() => null);
    },
  };
}

/**
 * Saves what an agent copied, so that the user still has it after something else was copied. Doesn't save a text of
 * another length than expected, because the user may have copied a password since.
 */
async function keepCopy(
  ctx: ServerContext,
  sessionId: string,
  { chars, to }: { chars: number; to: "tmux" | "clipboard" },
): Promise<void> {
  const { readClipboard, readTmuxBuffer } = await import("../focus/live/copied-text.js");
  const text =
    to === "tmux" ? await readTmuxBuffer(tmuxSocket(`__focus__${sessionId}`)) : await readClipboard();
  if (!text?.trim() || text.length !== chars || text.length > MAX_CLIP_CHARS) return;
  await (await ctx.getFocusStore()).addClip(sessionId, { label: "", text });
}

async function managerNeeds(ctx: ServerContext): Promise<FocusManagerNeeds> {
  return {
    terminal: ctx.terminalManager,
    live: await ctx.getFocusWorkspace(),
    store: await ctx.getFocusStore(),
    isClosing: () => ctx.isClosing === true,
    getGlobalClaudeBaseDir: () => ctx.config.claudeBaseDir,
    boardMcpServer: (session) => boardMcpServer(ctx, session),
    labBlock: (folder) => ctx.lab.labBlock(folder),
    designSkillInstruction: (skills) => ctx.designs.designSkillInstruction(skills, null),
    trackedCardOps: {
      get: async (link) => (await cardOps(ctx)).get(link),
      take: async (sessionId, link) => (await cardOps(ctx)).take(sessionId, link),
      follow: async (sessionId, link) => (await cardOps(ctx)).follow(sessionId, link),
      putBack: async (sessionId, link) => (await cardOps(ctx)).putBack(sessionId, link),
    },
  };
}

/** Returns the functions for the card that a session tracks. Their module is only loaded when one of them is needed. */
async function cardOps(ctx: ServerContext) {
  return (await import("../focus/cards/tracked-card-ops.js")).trackedCardOps(ctx);
}

/**
 * Returns the MCP server through which a session's agent can use its project's board. Null if the session has no
 * project, or if agents don't get the board.
 */
async function boardMcpServer(
  { config, port, registry }: ServerContext,
  { id, cardLink, workingProjectDir }: FocusSession,
): Promise<FocusMcpServer | null> {
  if (config.boardMcp === false || port === 0 || !hasCliCommand("board-mcp")) return null;
  const projects = await registry.listWithSlugs();
  // Finds the project that a link refers to. Links contain the project's slug, but in older sessions its id.
  const names = ({ projectSlug }: FocusCardLink) =>
    projects.find((project) => project.slug === projectSlug || project.id === projectSlug);
  const linked = cardLink ? names(cardLink) : undefined;
  const folder = withoutEndSlashes(workingProjectDir ?? "");
  const project =
    linked ?? projects.find(({ repoPath }) => repoPath && withoutEndSlashes(repoPath) === folder);
  if (!project) return null;
  const entry = boardMcpServerEntry(cliInvocation(), {
    url: `http://127.0.0.1:${port}`,
    slug: project.id,
    sessionId: `focus-${id}`,
    cardId: linked && cardLink?.cardId,
  });
  return { name: "board", transport: "stdio", env: {}, headers: {}, ...entry };
}

function withoutEndSlashes(path: string): string {
  return path.replace(/\/+$/, "");
}
