/*
 * Gathers what the claude command needs from tmux, the registry, the server and the user behind
 * one interface, so that its steps receive these effects as an argument and can run with
 * substitutes. `defaultRunDeps` builds the real set: it creates the registry, the working
 * directory and the prompter once, and its closures share them. The tmux checks go through
 * `isAgentInTmux`, which derives the socket from the card id.
 */
import { findTranscriptById } from "../../server/agents/conversation/find-conversation.js";
import { isTmuxAvailable, tmuxHasSession, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { cardWorktreeDir } from "../../server/agents/worktrees/worktrees.js";
import { wait } from "../../server/lib/wait.js";
import { getPkgVersion } from "../../server/store/paths.js";
import { ProjectRegistry } from "../../server/store/projects/project-registry.js";
import { findNamedProject } from "../find-project.js";
import { confirm, confirmFolderTrust, terminalPrompter } from "../folder-trust-prompt.js";
import { oneLine, print } from "../output.js";
import { type ServerClient, serverRpcClient } from "../server-client.js";
import { attachToAgent, tmuxPrefix } from "./attach.js";
import { ensureServerRunning, type ReadyServer } from "./ensure-server.js";
import { currentBranch, folders } from "./folders.js";
import type { Folders, ProjectEntry } from "./project.js";

/** Everything that the command uses outside of itself. */
export interface RunDeps {
  cwd: string;
  cliVersion: string;
  isTTY: boolean;
  /** Whether the user's terminal is already in a tmux session. */
  insideTmux: boolean;
  tmuxAvailable(): Promise<boolean>;
  listProjects(): Promise<ProjectEntry[]>;
  resolveSlug(project: string): Promise<string>;
  folders: Folders;
  currentBranch(): Promise<string>;
  ensureServer(): Promise<ReadyServer>;
  serverClient(port: number): ServerClient;
  tmuxAlive(cardId: string): Promise<boolean>;
  /** False if the card's session didn't appear in time. */
  waitForTmux(cardId: string): Promise<boolean>;
  tmuxPrefix(cardId: string): Promise<string>;
  /** Returns tmux's exit code. */
  attach(cardId: string, port: number): Promise<number>;
  worktreeDir(cardId: string): Promise<string>;
  transcriptExists(conversation: string): Promise<boolean>;
  confirmTrust(folder: string): Promise<boolean>;
  confirm(question: string): Promise<boolean>;
  sleep(ms: number): Promise<void>;
  log(text: string): void;
}

/**
 * The message in `isOpen` states this limit as 10 s in its text, so change the two together.
 */
const TMUX_LIMIT_MS = 10_000;
const TMUX_POLL_MS = 200;

export function defaultRunDeps(): RunDeps {
  const registry = new ProjectRegistry();
  const cwd = process.cwd();
  const prompter = terminalPrompter(process.stdin, process.stdout);
  return {
    cwd,
    cliVersion: getPkgVersion(),
    isTTY: process.stdin.isTTY === true && process.stdout.isTTY === true,
    insideTmux: Boolean(process.env.TMUX),
    tmuxAvailable: isTmuxAvailable,
    async listProjects() {
      const projects = await registry.listWithSlugs();
      // Projects without a `repoPath` are left out here, and a missing `cloudSynced` counts as
      // false. `resolveSlug` searches the unfiltered list, so it can return a slug that this one
      // lacks.
      return projects
        .filter(({ repoPath }) => repoPath)
        .map(({ slug, repoPath, cloudSynced = false }) => ({ slug, repoPath, cloudSynced }));
    },
    resolveSlug: async (project) => findNamedProject(project, await registry.listWithSlugs()).slug,
    folders,
    currentBranch: () => currentBranch(cwd),
    ensureServer: ensureServerRunning,
    serverClient: serverRpcClient,
    tmuxAlive: isAgentInTmux,
    async waitForTmux(cardId) {
      const deadline = Date.now() + TMUX_LIMIT_MS;
      // The session is looked for before the clock is read, so a last look follows the final
      // pause. At 200 ms per pause, roughly 50 looks fit into the limit.
      while (!(await isAgentInTmux(cardId))) {
        if (Date.now() >= deadline) return false;
        await wait(TMUX_POLL_MS);
      }
      return true;
    },
    tmuxPrefix,
    attach: attachToAgent,
    worktreeDir: cardWorktreeDir,
    transcriptExists: async (conversation) => (await findTranscriptById(conversation)) !== null,
    confirmTrust: (folder) => confirmFolderTrust(folder, prompter),
    confirm: (question) => confirm(question, prompter),
    sleep: wait,
    // Splits first, so that each line passes through `oneLine` by itself and a text of several
    // lines, such as a stack trace, keeps its breaks.
    log: (text) => print(text.split("\n").map(oneLine).join("\n")),
  };
}

/**
 * A `const` below its user works because it is read when `defaultRunDeps` runs, after this module
 * has loaded.
 */
const isAgentInTmux = (cardId: string) => tmuxHasSession(tmuxSocket(cardId));
