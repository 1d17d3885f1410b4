/** The system's code of a failed call, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== "object" || error === null || !("code" in error)) return undefined;
  return typeof error.code === "string" ? error.code : undefined;
}

/** Whether an error means that the path doesn't exist. Any other error only means that we couldn't check. */
export function isMissing(error: unknown): boolean {
  return errorCode(error) === "ENOENT";
}

/** Also true if the user's quota is used up. */
export function isDiskFull(error: unknown): boolean {
  // Watching a folder fails with the same code if too many folders are watched, even if the disk has space.
  const isOfWatching = error instanceof Error && "syscall" in error && error.syscall === "watch";
  return ["ENOSPC", "EDQUOT"].includes(errorCode(error) ?? "") && !isOfWatching;
}

/** Like `isDiskFull`, but for the error messages of git and other programs. */
export const isDiskFullMessage = (text: string) =>
  /no space left|out of diskspace|quota exceeded/i.test(text);

/** Explains why the computer refused something, and what the user can do. Undefined for any other error. */
export function systemRefusal(error: unknown): string | undefined {
  if (isDiskFull(error)) return "The disk is full. Free some space, then try again.";
  if (!(error instanceof Error) || !("path" in error) || typeof error.path !== "string") return undefined;
  // For a lock file, name the file that it locks, because the user doesn't know the lock file.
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
