/*
 * Logs the start, lets the arguments choose between a subcommand, the version, one printed answer
 * and the interactive terminal, and turns the result or a refusal into the exit code.
 */
import { parseCommandLine, UsageError } from "./command-line.mjs";
import { Steering } from "./steering.mjs";

const USAGE_EXIT_CODE = 2;

/**
 * Acts like the command line of a coding agent.
 *
 * @param {"claude" | "cursor-agent"} program
 */
export async function play(program) {
  const args = process.argv.slice(2);
  const steering = new Steering(program);
  steering.log("start", {
    args,
    cwd: process.cwd(),
    parent: process.ppid,
    terminal: Boolean(process.stdin.isTTY && process.stdout.isTTY),
    // Only the names, because values may contain tokens.
    env: Object.keys(process.env).sort(),
  });
  try {
    // Only sets the code, because process.exit() here would skip the "exit" entry below and could
    // cut off pending output.
    process.exitCode = await choose(steering, args);
  } catch (error) {
    const { StartRefused } = await import("./agent.mjs");
    const usage = error instanceof UsageError;
    // Any other error is rethrown, so it leaves no "exit" entry.
    if (!usage && !(error instanceof StartRefused)) throw error;
    process.stderr.write(`${error.message}\n`);
    // For example, --print without a prompt throws StartRefused and gives 1.
    process.exitCode = usage ? USAGE_EXIT_CODE : 1;
  }
  steering.log("exit", { code: process.exitCode });
}

/**
 * @param {Steering} steering
 * @param {string[]} args
 * @returns {Promise<number>} the exit code
 */
async function choose(steering, args) {
  const { runSubcommand } = await import("./subcommands.mjs");
  const code = await runSubcommand(steering, args);
  // Compares with null, because 0 is a valid result of a subcommand.
  if (code !== null) return code;
  const line = parseCommandLine(steering.program, args);
  // Comes before --print, so with both flags only the version is printed.
  if (line.given.has("--version")) {
    const { version } = steering.settings();
    process.stdout.write(steering.program === "claude" ? `${version} (Claude Code)\n` : `${version}\n`);
    return 0;
  }
  if (line.given.has("--print")) {
    const { answerOnce } = await import("./print-mode.mjs");
    return answerOnce(steering, line);
  }
  const { TerminalAgent } = await import("./terminal-agent.mjs");
  return new TerminalAgent(steering, line).run();
}
