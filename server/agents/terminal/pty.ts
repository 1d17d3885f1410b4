import { type IPty, spawn } from "@lydell/node-pty";

export type Pty = IPty;

export interface PtyOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  cols: number;
  rows: number;
}

/** They tell about the terminal in which the server itself was started, perhaps the user's own tmux. */
const OUTER_TERMINAL = ["TMUX", "TMUX_PANE", "STY", "WINDOW", "WINDOWID", "TERMCAP", "COLUMNS", "LINES"];

/** Starts a program in a pseudo-terminal of its own. On Windows `args` may be a command line that is quoted already. */
export function openPty(command: string, args: string[] | string, options: PtyOptions): Pty {
  const env = { ...options.env };
  for (const name of OUTER_TERMINAL) delete env[name];
  return spawn(command, args, { ...options, env, name: "xterm-256color" });
}
