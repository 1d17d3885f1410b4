const MAX_NAMED_FILES = 5;

/** Lists the first few names, and how many more there are. */
export function fileListText(files: readonly string[]): string {
  const more = files.length - MAX_NAMED_FILES;
  const named = files.slice(0, MAX_NAMED_FILES).join(", ");
  return more > 0 ? `${named} and ${more} more` : named;
}
