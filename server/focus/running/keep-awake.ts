/*
 * Prevents sleep by running a system command for as long as it is switched on. Switching on starts
 * one helper process and switching off ends it; repeated calls with the same value change nothing
 * while the helper runs. A helper that ends by itself is forgotten, so the next switch-on starts a
 * new one, unless the command was found to be missing.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { errorCode } from "../../lib/file-error.js";
import { logWarning } from "../../lib/log.js";

/** The commands that prevent sleep. They end on their own when the process with the given id ends. */
const BLOCKERS: Partial<Record<NodeJS.Platform, (pid: string) => [command: string, ...args: string[]]>> = {
  linux: (pid) => [
    ...(["systemd-inhibit", "--what=sleep", "--who=Plenara"] as const),
    ...["--why=Claude is working in a Focus session", "--mode=block"],
    ...["tail", `--pid=${pid}`, "-f", "/dev/null"],
  ],
  darwin: (pid) => ["caffeinate", "-i", "-w", pid],
};

let hasWarnedOnWindows = false;

export class KeepAwake {
  private helper: ChildProcess | null = null;
  private missing = false;

  constructor(private readonly platform: NodeJS.Platform = process.platform) {}

  get active(): boolean {
    return this.helper !== null;
  }

  set(on: boolean): void {
    if (on && !this.helper) this.start();
    if (!on && this.helper) this.stop();
  }

  private start(): void {
    if (this.missing) return;
    const [command, ...args] = BLOCKERS[this.platform]?.(String(process.pid)) ?? [];
    if (!command) {
      if (this.platform === "win32" && !hasWarnedOnWindows)
        logWarning("keep-awake", "not available on Windows");
      hasWarnedOnWindows ||= this.platform === "win32";
      return;
    }
    // Detached makes the helper the leader of its own process group, which stop() needs to signal
    // the whole group.
    const helper = spawn(command, args, { detached: true, stdio: "ignore" });
    this.helper = helper;
    // An old helper can exit after stop() and a new start. Without the comparison, its late event
    // would drop the reference to the new helper.
    const forget = () => {
      if (this.helper === helper) this.helper = null;
    };
    helper.once("exit", forget);
    helper.once("error", (error) => {
      forget();
      if (errorCode(error) !== "ENOENT" || this.missing) return;
      this.missing = true;
      logWarning("keep-awake", `${command} is not installed; the computer may sleep while Claude works`);
    });
    helper.unref();
  }

  private stop(): void {
    const pid = this.helper?.pid;
    this.helper = null;
    if (!pid) return;
    try {
      // The negative id addresses the group, so on Linux the tail started by systemd-inhibit ends
      // too.
      process.kill(-pid, "SIGTERM");
    } catch {
      // The process has already ended.
    }
  }
}
