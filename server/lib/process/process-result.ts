/** How a child process ended. The functions that run a program return every failure like this and never throw. */
export interface ProcessResult {
  /** -1 if the program didn't start, was stopped, or ended without a code. */
  code: number;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** Whether standard output was longer than `maxBytes`. */
  truncated: boolean;
}

export interface RunOptions {
  cwd?: string;
  /** The complete environment. Defaults to that of this process. */
  env?: NodeJS.ProcessEnv;
  /** Written to standard input, which is closed afterwards. */
  input?: string;
  timeoutMs?: number;
  /** The limit for standard output, in bytes. */
  maxBytes?: number;
  platform?: NodeJS.Platform;
}

export const DEFAULT_TIMEOUT_MS = 10_000;
export const DEFAULT_MAX_BYTES = 64 * 1024 * 1024;

/** The result for a program that could not be started, or whose result nobody needs any more. */
export function failedToRun(reason: string): ProcessResult {
  return { code: -1, stdout: "", stderr: reason, timedOut: false, truncated: false };
}

/**
 * Explains that the working folder doesn't exist. The system's own error names the program instead, and users would try
 * to install that.
 */
export function missingFolder(folder: string): string {
  return `${folder} does not exist`;
}

/** Returns the start of a text that fits the limit in UTF-8, without splitting a character. */
export function cutUtf8(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  let cut = Buffer.from(text).subarray(0, maxBytes).toString("utf8");
  while (Buffer.byteLength(cut) > maxBytes || cut.endsWith("\uFFFD")) cut = cut.slice(0, -1);
  return cut;
}
