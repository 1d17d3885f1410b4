import type { Card } from "../../common/records/board.js";
import { resolveClaudeBinary } from "../../server/agents/agent/agent-binary.js";
import { ensureClaudeFolderTrusted } from "../../server/agents/agent/claude-settings.js";
import { takeCard } from "../../server/agents/cards/take-card.js";
import { withCardLock } from "../../server/agents/session/card-lock.js";
import { assertWorkingFolder, getSessionContext } from "../../server/agents/session/card-session.js";
import { followAgent } from "../../server/agents/session/follow-agent.js";
import { findAssignment } from "../../server/agents/session/primary-stamp.js";
import { tmuxSocket } from "../../server/agents/terminal/tmux.js";
import type { ServerContext } from "../../server/api/context.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { requireProject } from "../../server/store/projects/require-project.js";
import {
  confirmFolderTrust,
  type Prompter,
  startWithTrustPrompt,
  terminalPrompter,
} from "../folder-trust-prompt.js";
import { fail, print } from "../output.js";
import { serverRpcClient } from "../server-client.js";

/** tmux accepts 16 kB of arguments, and the other arguments need some of that. */
const MAX_TMUX_PROMPT_BYTES = 12_000;

/** The agent's process. Null if it isn't known. */
interface Started {
  pid: number | null;
}

/** Starts the agent of a new card. Without a running server, this process runs it and lives as long as the agent. */
export async function startTask(context: ServerContext, slug: string, card: Readonly<Card>): Promise<void> {
  print("Starting session...");
  const prompter = terminalPrompter(process.stdin, process.stdout);
  try {
    const owner = await findLiveOwner();
    const started = owner
      ? await startInServer(owner.port, slug, card.id, prompter)
      : await startHere(context, slug, card, prompter);
    if (started) return print(`Session ${card.id} started (PID: ${started.pid ?? "unknown"})`);
  } catch (error) {
    fail(error);
  }
  fail(`Not started. Card ${card.id} stays in Backlog.`);
}

/** Lets the running server start the agent. Null if the user didn't allow the folder. */
async function startInServer(
  port: number,
  slug: string,
  cardId: string,
  prompter: Prompter,
): Promise<Started | null> {
  const server = serverRpcClient(port);
  const start = () => server.mutate("session.start", { slug, cardId });
  const isStarted = await startWithTrustPrompt(start, (folder) => confirmFolderTrust(folder, prompter));
  // `startWithTrustPrompt` doesn't return the session's record, so ask for it.
  return isStarted ? server.query("session.get", { slug, taskId: cardId }) : null;
}

/**
 * Starts the agent in the project's own folder. The agent runs in tmux, unless its prompt is too long for that, so that
 * a server that is started later finds it. Null if the user doesn't allow the folder.
 */
async function startHere(
  context: ServerContext,
  slug: string,
  card: Readonly<Card>,
  prompter: Prompter,
): Promise<Started | null> {
  const project = await requireProject(context, slug);
  await assertWorkingFolder(project, "start");
  if (!(await resolveClaudeBinary())) {
    throw new Error("Claude Code is not installed on this machine. See: plenara doctor");
  }
  const { repoPath: cwd } = project;
  if (!(await confirmFolderTrust(cwd, prompter, "all"))) return null;

  const cardSession = await getSessionContext(context, slug, project, card.id);
  const { sessions } = cardSession;
  const { terminalManager } = context;
  return withCardLock(card.id, async () => {
    const session = { ...cardSession, card };
    const assignment = await findAssignment(context, session, "starting");
    const taking = await takeCard(context, session, { assignment, hasWork: true });
    try {
      await sessions.create(card.id, cwd, card.totalTimeMs ?? 0);
      await sessions.addTakenAs(card.id, taking.names);
      await ensureClaudeFolderTrusted(cwd);
      const useTmux = Buffer.byteLength(card.prompt) <= MAX_TMUX_PROMPT_BYTES;
      if (useTmux) await sessions.setTmuxSocket(card.id, tmuxSocket(card.id));
      await terminalManager.spawn(card.id, "claude", agentArgs(card), { cwd, useTmux });
    } catch (error) {
      await taking.giveBack();
      throw error;
    }
    followAgent(context, cardSession, null, "start");
    const pid = terminalManager.getPid(card.id) ?? null;
    await sessions.setState(card.id, "running", { pid });
    return { pid };
  });
}

function agentArgs({ prompt, dangerouslySkipPermissions }: Readonly<Card>): string[] {
  // Without the space, the agent would read the prompt as an option, or a single word as one of its commands.
  const words = /^-|^\S+$/.test(prompt) ? ` ${prompt}` : prompt;
  return dangerouslySkipPermissions ? ["--dangerously-skip-permissions", words] : [words];
}
