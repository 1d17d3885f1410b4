import { readFile, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { ensureDir } from "../../store/json-file.js";

/**
 * Runs in tmux around the agent, since tmux at times loses an exit code, and forgets the screen with the session.
 * What it writes is there even when the server was down at that moment. Its words are "$@": none of them is read
 * as a part of the script.
 *
 * With job control a stopped agent can be woken again; tmux itself wakes only its own child. The question to the
 * terminal is answered when tmux has read everything before it, so the saved screen is complete. At last the
 * server's view is closed, which ends by itself only when nobody opened another window.
 */
const SCRIPT = `
end=$1
shift
set -m
"$@"
code=$?
while jobs %% >/dev/null 2>&1; do
  fg >/dev/null
  code=$?
done
umask 077
stty -echo -icanon min 0 time 50
printf '\\033[5n'
dd bs=64 count=1 >/dev/null 2>&1
tmux -u capture-pane -peS - -t "$TMUX_PANE" >"$end.screen"
echo "$code" >"$end.exit"
tmux detach-client -s page
`;

/** The command line that starts a program so that its end is noted beside `path`. */
export function agentShellWords(path: string, command: string, args: readonly string[]): [string, string[]] {
  return ["/bin/sh", ["-c", SCRIPT, "plenara-agent", path, command, ...args]];
}

export interface AgentEnd {
  /** 128 and the signal's number for an agent that a signal ended. */
  exitCode: number;
  screen: string;
}

/** How the program ended; null while it runs, and when nobody was left to note it. */
export async function readAgentEnd(path: string): Promise<AgentEnd | null> {
  const code = await readFile(`${path}.exit`, "utf8").catch(() => "");
  if (!/^\d+\n$/.test(code)) return null;
  const lines = await readFile(`${path}.screen`, "utf8").catch(() => "");
  return { exitCode: Number(code), screen: terminalLines(lines) };
}

/** Captured lines end in a line feed alone, which would leave the cursor in its column, and may leave a colour on. */
export function terminalLines(captured: string): string {
  const lines = captured.trimEnd().replace(/\r?\n/g, "\r\n");
  return lines && `${lines}\x1b[m`;
}

export async function forgetAgentEnd(path: string): Promise<void> {
  await Promise.all([".screen", ".exit"].map((ending) => rm(`${path}${ending}`, { force: true })));
}

export async function prepareAgentEnd(path: string): Promise<void> {
  await ensureDir(dirname(path));
  await forgetAgentEnd(path);
}
