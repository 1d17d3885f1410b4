import { readFile, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { ensureDir } from "../../store/json-file.js";

/**
 * Runs the agent inside tmux and records how it ended, because tmux sometimes loses the exit code, and forgets the
 * screen when the session ends. This also works while no server is running.
 *
 * `set -m` and `fg` continue an agent that has suspended itself. The terminal answers the query `\033[5n` once tmux has
 * read everything before it, so the saved screen is complete. The last command closes the server's view of the agent,
 * which wouldn't end by itself if the user has opened another window.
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

/** Returns a shell command that runs a program and records its end in `<path>.exit` and `<path>.screen`. */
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
 * Prepares captured lines for a terminal. Adds carriage returns, otherwise each line would start in the column where
 * the last one ended, and resets the colours at the end.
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
