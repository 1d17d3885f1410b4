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

/** The same, in the words of git and other programs. */
export const saysDiskFull = (text: string) => /no space left|out of diskspace|quota exceeded/i.test(text);

/** What the computer refuses, in a sentence with a way on; undefined for all else. */
export function systemRefusal(error: unknown): string | undefined {
  if (isDiskFull(error)) return "The disk is full. Make room, then try again.";
  if (!(error instanceof Error) || !("path" in error) || typeof error.path !== "string") return undefined;
  // Whoever can't lock a file can't change it.
  const path = error.path.replace(/\.lock$/, "");
  switch (errorCode(error)) {
    case "EACCES":
    case "EPERM":
      return `Plenara has no rights to ${path}. Give your account the rights to it, then try again.`;
    case "EROFS":
      return `${path} can't be changed: it lies on a disk that can only be read.`;
    default:
      return undefined;
  }
}
