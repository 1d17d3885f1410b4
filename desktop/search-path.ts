import { stripVTControlCharacters } from "node:util";
import { resolveClaudeBinary } from "../server/agents/agent/agent-binary.js";
import { errorMessage } from "../server/lib/log.js";
import { runProcess } from "../server/lib/process/run-process.js";
import { augmentPath } from "../server/lib/process/usual-folders.js";
import { getDesktopLogPath } from "../server/store/paths.js";
import { desktopLog } from "./log.js";
import { okBox } from "./platform/message-box.js";
import type { Platform } from "./platform/types.js";

const PROBE_LIMIT_MS = 3_000;

const MARK = "plenara-path=";

/**
 * Some start files of shells open tmux, screen or Zellij, which would find no terminal here. These variables make a
 * start file believe that they are already open.
 */
const OPENS_NOTHING = { TMUX: ",", STY: ",", ZELLIJ: "0" };

const loginShell = () => process.env.SHELL || "/bin/bash";

/**
 * Returns the search path of the user's terminals, because a program that is started from the desktop often gets a
 * shorter one.
 */
export async function loginShellPath(limitMs = PROBE_LIMIT_MS): Promise<string> {
  if (process.platform === "win32") throw new Error("login shell PATH probe is not applicable on Windows");
  const shell = loginShell();
  const env = { ...OPENS_NOTHING, ...process.env };
  const question = `echo "${MARK}$PATH"`;
  // Pass the question as input too, because a start file may switch to another shell, which doesn't get the arguments.
  const input = `"$0" -ilc '${question}'\n`;
  const result = await runProcess(shell, ["-ilc", question], { env, input, timeoutMs: limitMs });
  // Search for the mark, because profiles also print greetings, set the window's title and the like.
  const path = plainText(result.stdout).split(MARK)[1]?.split("\n")[0]?.trim();
  if (path) return path;
  if (result.timedOut) throw new Error(`login shell ${shell} did not answer within ${limitMs} ms`);
  if (result.code !== 0)
    throw new Error(result.stderr.trim() || `login shell ${shell} exited ${result.code}`);
  throw new Error(`login shell ${shell} produced an empty PATH`);
}

function plainText(output: string): string {
  return stripVTControlCharacters(output).replace(/[^\P{Cc}\n]/gu, "");
}

/**
 * Gives this process, and all that it starts, the search path of the user's terminals. Warns the user if Claude Code
 * isn't found there.
 */
export async function repairPath(platform: Pick<Platform, "showBox">): Promise<void> {
  let path = process.env.PATH ?? "";
  let source = `login shell (${loginShell()})`;
  try {
    path = await loginShellPath();
  } catch (error) {
    source = `fallback to inherited PATH (${errorMessage(error)})`;
  }
  process.env.PATH = augmentPath(path);
  desktopLog(`PATH source: ${source}`);
  desktopLog(`PATH: ${process.env.PATH}`);
  const claude = await resolveClaudeBinary();
  desktopLog(claude ? `claude resolved to ${claude}` : "claude not found on PATH");
  if (!claude) void warnOfMissingAgent(platform).catch(() => undefined);
}

async function warnOfMissingAgent(platform: Pick<Platform, "showBox">): Promise<void> {
  await platform.showBox(
    okBox({
      kind: "warning",
      title: "Claude Code CLI not found",
      message: 'The "claude" command was not found on PATH.',
      detail:
        "Plenara will start, but task sessions cannot launch until Claude Code is installed and on PATH. " +
        "Install it with `npm install -g @anthropic-ai/claude-code`, then restart the app. " +
        `The PATH that was checked is logged to ${getDesktopLogPath()}.`,
    }),
  );
}
