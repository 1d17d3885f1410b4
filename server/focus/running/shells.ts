import { MAX_SHELLS } from "../../../common/records/focus-session.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { runProcess } from "../../lib/process/run-process.js";
import { focusShellTerminalId } from "../manager/terminal-ids.js";
import { requireWorkingFolder } from "../manager/working-folder.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";

const shells = new KeyedQueue();

/** Opens a shell in the session's folder. `started` is false if it was already open. */
export async function spawnShell(
  { terminal, store }: { terminal: TerminalManager; store: Pick<FocusSessionStore, "get"> },
  sessionId: string,
  n: number,
): Promise<{ shellId: string; started: boolean }> {
  const session = await store.get(sessionId);
  if (!session) throw new Error("Session not found");
  const cwd = await requireWorkingFolder(session);
  const shellId = focusShellTerminalId(sessionId, n);
  return shells.run(shellId, async () => {
    if (terminal.isAlive(shellId)) return { shellId, started: false };
    const { COMSPEC, SHELL } = process.env;
    const program = process.platform === "win32" ? COMSPEC || "cmd.exe" : SHELL || "/bin/bash";
    await terminal.spawn(shellId, program, [], { cwd });
    // Close the shell if the session was deleted in the meantime, because nothing else would ever close it.
    if (!(await store.get(sessionId))) {
      await terminal.kill(shellId);
      throw new Error("Session not found");
    }
    return { shellId, started: true };
  });
}

export async function closeShell(
  terminal: Pick<TerminalManager, "isAlive" | "kill">,
  sessionId: string,
  n: number,
): Promise<void> {
  const shellId = focusShellTerminalId(sessionId, n);
  if (terminal.isAlive(shellId)) await terminal.kill(shellId);
}

/** Returns the numbers of the open shells, in order. */
export function liveShells(terminal: Pick<TerminalManager, "isAlive">, sessionId: string): number[] {
  const numbers = Array.from({ length: MAX_SHELLS }, (_, at) => at + 1);
  return numbers.filter((n) => terminal.isAlive(focusShellTerminalId(sessionId, n)));
}

const PS_LIMIT_MS = 3_000;

/**
 * Returns the numbers of the shells that are running a program. Checks which process group controls the terminal, not
 * whether there are child processes, because some shells always have one for their prompt. Empty if the system can't
 * tell.
 */
export async function busyShells(
  terminal: Pick<TerminalManager, "isAlive" | "getPid">,
  sessionId: string,
): Promise<number[]> {
  const live = liveShells(terminal, sessionId);
  const pidOf = (n: number) => terminal.getPid(focusShellTerminalId(sessionId, n));
  if (live.length === 0 || process.platform === "win32") return [];
  const words = ["-o", "pid=,pgid=,tpgid=", "-p", live.map(pidOf).join(",")];
  const { stdout } = await runProcess("ps", words, { timeoutMs: PS_LIMIT_MS });
  const groups = stdout.split("\n").map((line) => line.trim().split(/\s+/).map(Number));
  const isBusy = ([, own, front = 0]: number[]) => front > 0 && front !== own;
  const busy = new Set(groups.filter(isBusy).map(([pid]) => pid));
  return live.filter((n) => busy.has(pidOf(n)));
}
