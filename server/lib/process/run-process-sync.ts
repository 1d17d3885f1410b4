import { type SpawnSyncReturns, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { errorCode } from "../file-error.js";
import { errorMessage } from "../log.js";
import { killGroup, spawnForm } from "./child-start.js";
import {
  cutUtf8,
  DEFAULT_MAX_BYTES,
  DEFAULT_TIMEOUT_MS,
  failedToRun,
  missingFolder,
  type ProcessResult,
  type RunOptions,
} from "./process-result.js";

/** If the system reports one of these errors, the program did start. */
const TIME_LIMIT = "ETIMEDOUT";
const OUTPUT_OVERFLOW = "ENOBUFS";
const INPUT_NOT_READ = "EPIPE";

/** Blocks the whole process until the program ends, so only use it for short commands. */
export function runProcessSync(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): ProcessResult {
  const { platform = process.platform, maxBytes = DEFAULT_MAX_BYTES } = options;
  let run: SpawnSyncReturns<Buffer>;
  try {
    const form = spawnForm(command, args, platform, options.env);
    // The type of the options lacks `detached`, but it works as it does for `spawn`.
    const ownGroup = { detached: platform !== "win32" };
    run = spawnSync(form.command, form.args, {
      cwd: options.cwd,
      env: options.env ?? process.env,
      input: options.input,
      timeout: options.timeoutMs ?? DEFAULT_TIMEOUT_MS,
      maxBuffer: maxBytes,
      killSignal: "SIGKILL",
      windowsHide: true,
      windowsVerbatimArguments: form.windowsVerbatimArguments,
      ...ownGroup,
    });
  } catch (error) {
    return failedToRun(errorMessage(error));
  }
  const { cwd } = options;
  if (errorCode(run.error) === "ENOENT" && cwd && !existsSync(cwd)) return failedToRun(missingFolder(cwd));
  return toResult(run, platform, maxBytes);
}

function toResult(run: SpawnSyncReturns<Buffer>, platform: NodeJS.Platform, maxBytes: number): ProcessResult {
  const reason = errorCode(run.error);
  const timedOut = reason === TIME_LIMIT;
  const overflowed = reason === OUTPUT_OVERFLOW;
  // Also end what the program has started, because the limits only end the program itself.
  if (timedOut || overflowed) killGroup(run.pid, platform);

  // Both are null if the program didn't start, although their type says otherwise.
  const stdout: Buffer | null = run.stdout;
  const stderr: Buffer | null = run.stderr;
  const isFailure = run.error !== undefined && reason !== INPUT_NOT_READ;
  const explained = !isFailure || timedOut || overflowed;
  return {
    code: isFailure ? -1 : (run.status ?? -1),
    stdout: cutUtf8(stdout?.toString("utf8") ?? "", maxBytes),
    stderr: (stderr?.toString("utf8") ?? "") + (explained ? "" : errorMessage(run.error)),
    timedOut,
    truncated: overflowed && (stdout?.length ?? 0) >= maxBytes,
  };
}
