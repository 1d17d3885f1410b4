export const MAX_UPLOAD_BYTES = 50 * 1024 * 1024;

/** In megabytes as people count them; a file that is a little too large has not "50 MB". */
export function tooLargeText(name: string, bytes?: number): string {
  const size = bytes ? `has ${Math.ceil((bytes / 1024 / 1024) * 10) / 10} MB` : "is too large";
  return `${name} ${size}, 50 MB is the most.`;
}

/** Programs, by their names' endings. */
export const BLOCKED_UPLOAD_ENDINGS = [".exe", ".bat", ".cmd", ".msi", ".com", ".scr", ".pif", ".sh"];
