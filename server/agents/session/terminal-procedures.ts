import { homedir } from "node:os";
import type { PushResult } from "../../../common/completion/results.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { RpcError } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import { requireProject } from "../../store/projects/require-project.js";
import { pushAgain } from "../completion/push-again.js";
import type { AgentsContext } from "../context.js";
import { isBranchName } from "../git/refs.js";
import { diskBufferSince, type TerminalOutput } from "../terminal/terminal-manager.js";
import { messageAgent } from "./owed-prompt.js";
import { assertNothingUnsent, writeToLiveTerminal } from "./prompt-delivery.js";
import { mayBeFound } from "./shown-state.js";

/**
 * Returns the output that a terminal's viewer doesn't have yet, or the saved output if the terminal is long gone. With
 * `history`, also returns the lines that have scrolled away in tmux.
 */
export async function readTerminal(
  { terminalManager }: AgentsContext,
  { taskId, offset = 0, history = false }: { taskId: string; offset?: number; history?: boolean },
): Promise<TerminalOutput & { alive: boolean }> {
  if (terminalManager.has(taskId)) {
    const output = await terminalManager.getBufferSince(taskId, offset, { history });
    return { ...output, alive: terminalManager.isAlive(taskId) };
  }
  const saved = await terminalManager.loadBufferFromDisk(taskId);
  return { ...(saved ? diskBufferSince(saved, offset) : { data: "", offset: 0, run: "" }), alive: false };
}

const FIND_LIMIT_MS = 20_000;
const FIND_POLL_MS = 50;

/**
 * Sends a text to a running agent without waiting for its delivery. If the agent ends first, it gets the text at its
 * next start. With `isKept`, it doesn't, because the caller has kept the text and gives it back to the user.
 */
export async function sendText(
  ctx: AgentsContext,
  { slug, taskId, text, isKept = false }: { slug: string; taskId: string; text: string; isKept?: boolean },
): Promise<{ delivered: boolean }> {
  await untilFound(ctx, slug, taskId);
  await assertNothingUnsent(ctx.terminalManager, taskId);
  if (isKept) return { delivered: writeToLiveTerminal(ctx.terminalManager, taskId, text) };
  const sessions = await ctx.getSessionManager(slug);
  return { delivered: await messageAgent(ctx, { cardId: taskId, sessions }, text) };
}

/** Waits until a new server has found the agent, because right after its start all agents seem to be gone. */
async function untilFound(ctx: AgentsContext, slug: string, taskId: string): Promise<void> {
  const isFound = () => ctx.terminalManager.isAlive(taskId);
  if (ctx.hasRecovered || isFound()) return;
  const session = await (await ctx.getSessionManager(slug)).get(taskId);
  if (!session) return;
  for (let waited = 0; waited < FIND_LIMIT_MS; waited += FIND_POLL_MS) {
    if (isFound() || !mayBeFound(ctx, session)) return;
    await wait(FIND_POLL_MS);
  }
}

const shells = new KeyedQueue();

/** Opens a plain shell in the project's folder, or returns the one that is open. */
export async function openShell(
  ctx: AgentsContext,
  { slug }: { slug: string },
): Promise<{ shellId: string }> {
  const { repoPath } = await requireProject(ctx, slug);
  const { terminalManager } = ctx;
  const shellId = `__shell__${slug}`;
  await shells.run(shellId, async () => {
    if (terminalManager.isAlive(shellId)) return;
    const { COMSPEC = "cmd.exe", SHELL = "/bin/bash" } = process.env;
    const shell = process.platform === "win32" ? COMSPEC : SHELL;
    await terminalManager.spawn(shellId, shell, [], { cwd: repoPath || homedir() });
  });
  return { shellId };
}

/** Pushes again after a completion whose push failed. Includes what others have pushed meanwhile. */
export async function retryPush(
  { registry }: AgentsContext,
  { slug, branch }: { slug: string; branch: string },
): Promise<PushResult> {
  const project = await registry.get(slug);
  if (!project) throw new RpcError("NOT_FOUND", `No project '${slug}'.`);
  if (!isBranchName(branch)) throw new RpcError("BAD_REQUEST", `"${branch}" is not a branch name.`);
  const push = await pushAgain(project.repoPath, branch);
  // If nothing was left to push, the earlier push had worked, and only its response was lost.
  return push.state === "upToDate" ? { ...push, state: "pushed" } : push;
}
