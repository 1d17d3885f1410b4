/** How a child process ended. The runners report every failure this way and never throw for one. */
export interface ProcessResult {
  /** -1 when the program did not start, was stopped, or ended without a code. */
  code: number;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** Standard output passed its cap. */
  truncated: boolean;
}

export interface RunOptions {
  cwd?: string;
  /** The whole environment; that of this process when absent. */
  env?: NodeJS.ProcessEnv;
  /** Written to standard input, which is closed afterwards. */
  input?: string;
  timeoutMs?: number;
  /** Cap of standard output, in bytes. */
  maxBytes?: number;
  platform?: NodeJS.Platform;
}

export const DEFAULT_TIMEOUT_MS = 10_000;
export const DEFAULT_MAX_BYTES = 64 * 1024 * 1024;

/** For a program that could not be started, or whose result nobody waits for any more. */
export function failedToRun(reason: string): ProcessResult {
  return { code: -1, stdout: "", stderr: reason, timedOut: false, truncated: false };
}

/** Systems name the program also where it is the folder that isn't there, and people would go and install it. */
export function missingFolder(folder: string): string {
  return `${folder} does not exist`;
}

/** The beginning of a text whose UTF-8 form fits the limit; no character is split. */
export function cutUtf8(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  let cut = Buffer.from(text).subarray(0, maxBytes).toString("utf8");
  while (Buffer.byteLength(cut) > maxBytes || cut.endsWith("\uFFFD")) cut = cut.slice(0, -1);
  return cut;
}
