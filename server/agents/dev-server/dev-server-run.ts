import { errorMessage } from "../../lib/log.js";
import { once } from "../../lib/once.js";
import { wait } from "../../lib/wait.js";
import { copyEnvFiles, removeEnvFiles } from "./env-files.js";
import { addressesIn } from "./find-address.js";
import { findRunCommand } from "./find-run-command.js";
import { detectUrlFromPorts } from "./listening-ports.js";
import { type CopyRequest, prepareCopy } from "./prepare-copy.js";
import { appendToLog, newRunState, type ProjectRunState } from "./run-state.js";
import { runShellCommand, type ShellCommand } from "./shell-command.js";

export interface SearchTimes {
  /** How long to search for the server's address. */
  searchMs: number;
  pollMs: number;
}

const NOTHING_TO_RUN = "Could not find anything to run in this project. No local dev server was detected.";

/** One run of a project's dev server, from its copy of the repository to the end of its last process. */
export class DevServerRun {
  readonly state: ProjectRunState;
  private readonly request: CopyRequest;
  /** Resolves when nothing of the project's previous run is left. */
  private readonly earlier: Promise<void>;
  private readonly times: SearchTimes;
  private readonly stopping = new AbortController();
  /** The command that runs now: first the installation, then the server. */
  private command: ShellCommand | undefined;
  /** Resolves when the settings that git ignores are in the copy. */
  private settings: Promise<void> | undefined;
  private copy = "";
  private foreignUrl: string | null = null;

  constructor(request: CopyRequest, earlier: Promise<void>, times: SearchTimes) {
    this.state = newRunState(request.projectId, request.branch);
    this.request = request;
    this.earlier = earlier;
    this.times = times;
  }

  /**
   * Resolves when the server's process runs, or when nothing could be started. Throws if the copy or the command to run
   * couldn't be prepared.
   */
  async begin(): Promise<ProjectRunState> {
    const { signal } = this.stopping;
    await this.earlier;
    try {
      signal.throwIfAborted();
      const folder = await prepareCopy(this.request, signal);
      signal.throwIfAborted();
      await this.startServer(folder);
    } catch (error) {
      if (!this.isStopped()) {
        this.fail(errorMessage(error));
        throw error;
      }
    }
    return this.state;
  }

  /** Stops the run. Resolves when none of its processes is left. */
  readonly end = once(async () => {
    this.state.status = "stopped";
    this.state.url = null;
    this.stopping.abort();
    await Promise.all([this.earlier, this.command?.end(), this.settings]);
    if (this.settings) await removeEnvFiles(this.copy);
  });

  private async startServer(folder: string): Promise<void> {
    const { state } = this;
    const found = await findRunCommand(folder, this.stopping.signal);
    if (this.isStopped()) return;
    if (!found) {
      this.fail(NOTHING_TO_RUN);
      return;
    }
    state.command = found.command;
    // Only copy the settings now, so that the agent that has just read this folder couldn't see them.
    this.copy = folder;
    this.settings = copyEnvFiles(this.request.repoPath, folder);
    await this.settings;
    if (this.isStopped()) return;
    if (found.install && !(await this.install(found.install, folder))) return;

    state.status = "running";
    const server = this.run(found.command, folder);
    void server.ended.then(({ code, error }) => {
      if (state.status !== "running") return;
      if (code === 0) state.status = "stopped";
      else this.fail(error ?? `Server exited with code ${code}.`);
    });
    if (server.pid !== undefined) void this.findAddress(server.pid, found.expectedUrl);
  }

  /** Installs the project's dependencies. Returns whether the run can continue. */
  private async install(command: string, folder: string): Promise<boolean> {
    this.state.status = "installing";
    appendToLog(this.state.log, [`$ ${command}`]);
    const { code, error } = await this.run(command, folder).ended;
    if (this.isStopped()) return false;
    if (code !== 0) this.fail(`Dependency install failed: ${error ?? `Command failed: ${command}`}`);
    return code === 0;
  }

  private run(command: string, folder: string): ShellCommand {
    this.command = runShellCommand(command, folder, (lines) => this.read(lines));
    return this.command;
  }

  private read(lines: readonly string[]): void {
    const { state } = this;
    appendToLog(state.log, lines);
    for (const line of lines) {
      if (!this.isSearching()) return;
      const { local, foreign } = addressesIn(line);
      state.url = local;
      this.foreignUrl ??= foreign;
    }
  }

  /**
   * Searches for the server's address by its ports, because many servers don't print it, or only later. At the time
   * limit, uses the address that the agent expected, or one of another host from the output.
   */
  private async findAddress(pid: number, expectedUrl: string | null): Promise<void> {
    const { state, times } = this;
    const deadline = Date.now() + times.searchMs;
    while (this.isSearching()) {
      await wait(times.pollMs, { unref: true });
      const isLate = Date.now() >= deadline;
      const url = isLate ? (expectedUrl ?? this.foreignUrl) : await detectUrlFromPorts(pid);
      if (this.isSearching()) state.url = url;
      if (isLate) return;
    }
  }

  private isSearching(): boolean {
    return this.state.status === "running" && this.state.url === null;
  }

  private isStopped(): boolean {
    return this.stopping.signal.aborted;
  }

  private fail(reason: string): void {
    this.state.status = "failed";
    this.state.error = reason;
  }
}
