import { errorMessage } from "../../../lib/log.js";
import { type RunProcessOptions, runProcess } from "../../../lib/process/run-process.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";
import type { StepResult } from "../machine-step.js";

const COMMAND_LIMIT_MS = 600_000;

/** The output of a step, which the team can read. */
export class StepLog {
  readonly lines: string[] = [];

  constructor(private readonly signal: AbortSignal) {}

  add(line: string): void {
    this.lines.push(line);
  }

  /** Runs a program, and adds its command and exit code to the log. Throws if it fails. */
  async run(
    program: string,
    args: readonly string[],
    options: Pick<RunProcessOptions, "cwd" | "env"> = {},
  ): Promise<string> {
    this.add(`$ ${[program, ...args].join(" ")}`);
    const limits = { timeoutMs: COMMAND_LIMIT_MS, signal: this.signal };
    const { code, stdout, stderr, timedOut } = await runProcess(program, args, { ...options, ...limits });
    this.signal.throwIfAborted();
    this.add(`exit ${code}`);
    if (code !== 0) throw new Error(stderr.trim() || `${program} ${timedOut ? "timed out" : "failed"}.`);
    return stdout.trim();
  }
}

/**
 * Runs a step's work. If it throws, the step fails, and its output shows what happened before. This function itself
 * only throws if the step was stopped, or if the user has to allow a folder first.
 */
export async function runLogged(
  signal: AbortSignal,
  work: (log: StepLog) => Promise<Record<string, unknown> | undefined>,
): Promise<StepResult> {
  const log = new StepLog(signal);
  try {
    const data = await work(log);
    return { ok: true, output: log.lines.join("\n"), ...(data && { data }) };
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof FolderNotTrustedError) throw error;
    return { ok: false, output: [...log.lines, errorMessage(error)].join("\n") };
  }
}
