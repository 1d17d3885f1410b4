export const MAX_UPLOAD_BYTES = 50 * 1024 * 1024;

/** Rounds up, so that a file that is slightly too large doesn't seem to have exactly 50 MB. */
export function tooLargeText(name: string, bytes?: number): string {
  const size = bytes ? `has ${Math.ceil((bytes / 1024 / 1024) * 10) / 10} MB` : "is too large";
  return `${name} ${size}, 50 MB is the most.`;
}

/** The extensions of programs. */
export const BLOCKED_UPLOAD_ENDINGS = [".exe", ".bat", ".cmd", ".msi", ".com", ".scr", ".pif", ".sh"];
