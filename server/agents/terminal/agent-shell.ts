import { readFile, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { ensureDir } from "../../store/json-file.js";

/**
 * Runs the agent inside tmux and records how it ended. tmux sometimes loses the exit code, and forgets the screen when
 * the session ends. This record exists even if no server was running at that moment. The agent's command is passed as
 * "$@", so no word of it is read as part of the script.
 *
 * Job control (`set -m`) lets a suspended agent continue; tmux itself only wakes its own child. The terminal answers
 * the query `\033[5n` once tmux has read everything before it, so the saved screen is complete. Finally the script
 * closes the server's view, which wouldn't end by itself if somebody opened another window.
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

/** Returns the command that runs a program in this script. Its end is recorded in `<path>.exit` and `<path>.screen`. */
export function agentShellWords(path: string, command: string, args: readonly string[]): [string, string[]] {
  return ["/bin/sh", ["-c", SCRIPT, "plenara-agent", path, command, ...args]];
}

export interface AgentEnd {
  /** 128 plus the signal's number if a signal ended the agent. */
  exitCode: number;
  screen: string;
}

/** Returns how the program ended. Null if it's still running, or if nothing could be recorded. */
export async function readAgentEnd(path: string): Promise<AgentEnd | null> {
  const code = await readFile(`${path}.exit`, "utf8").catch(() => "");
  if (!/^\d+\n$/.test(code)) return null;
  const lines = await readFile(`${path}.screen`, "utf8").catch(() => "");
  return { exitCode: Number(code), screen: terminalLines(lines) };
}

/**
 * Prepares captured lines for a terminal. They end with only a line feed, which would leave the cursor in its column,
 * and may leave a colour on.
 */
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
