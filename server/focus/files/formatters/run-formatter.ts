/*
 * Runs a formatter that was already chosen and turns the outcome into a success or a short message
 * for the user. Whether the program may run isn't checked here, so callers must settle that first.
 */
import type { ProcessResult } from "../../../lib/process/run-process.js";
import { runProcess } from "../../../lib/process/run-process.js";
import type { FormatterSpec } from "./find-formatter.js";

const LIMIT_MS = 10_000;
const MESSAGE_CHARACTERS = 300;

export type Formatted = { ok: true; text: string } | { ok: false; message: string };

export async function runStdinFormatter(spec: FormatterSpec, text: string): Promise<Formatted> {
  const result = await run(spec, spec.args, text);
  // Empty output with exit code 0 still counts as success here.
  return result.code === 0 ? { ok: true, text: result.stdout } : failure(spec, result);
}

export async function runFileFormatter(
  spec: FormatterSpec,
  file: string,
): Promise<{ ok: true } | { ok: false; message: string }> {
  const result = await run(spec, [...spec.args, file]);
  return result.code === 0 ? { ok: true } : failure(spec, result);
}

function run(
  { command, cwd }: FormatterSpec,
  args: readonly string[],
  input?: string,
): Promise<ProcessResult> {
  return runProcess(command, args, { cwd, input, timeoutMs: LIMIT_MS });
}

function failure({ name }: FormatterSpec, { code, stdout, stderr, timedOut }: ProcessResult) {
  // Comes first, because output from a program that was stopped wouldn't explain the failure.
  if (timedOut) {
    const message = `${name} did not finish within ${LIMIT_MS / 1000} seconds`;
    return { ok: false, message } as const;
  }
  // Prefers stderr: "bad comma" there gives "Prettier: bad comma". A silent exit with 2 gives
  // "exited with code 2".
  const said = `${stderr}\n${stdout}`.split("\n").find((line) => line.trim() !== "");
  const line = (said ?? `exited with code ${code}`).trim().slice(0, MESSAGE_CHARACTERS);
  return { ok: false, message: `${name}: ${line}` } as const;
}
