/** The system's code of a failed call, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== "object" || error === null || !("code" in error)) return undefined;
  return typeof error.code === "string" ? error.code : undefined;
}

/** Only this means that nothing is there. Everything else is a failure to look. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === "ENOENT";
}

/** Or the user has used up their share of it. */
export function isDiskFull(error: unknown): boolean {
  // Watching a folder fails with the same code when there are too many.
  const isOfWatching = error instanceof Error && "syscall" in error && error.syscall === "watch";
  return ["ENOSPC", "EDQUOT"].includes(errorCode(error) ?? "") && !isOfWatching;
}
