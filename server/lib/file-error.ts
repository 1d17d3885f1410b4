/** The system's code of a failed call, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== "object" || error === null || !("code" in error)) return undefined;
  return typeof error.code === "string" ? error.code : undefined;
}

/** Only this means that nothing is there. Everything else is a failure to look. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === "ENOENT";
}
