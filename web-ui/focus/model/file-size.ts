const UNITS = ["KB", "MB"] as const;

/** With one decimal, unless that is a nought. */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const isLarge = bytes >= 1024 * 1024;
  const size = (bytes / (isLarge ? 1024 * 1024 : 1024)).toFixed(1).replace(/\.0$/, "");
  return `${size} ${UNITS[isLarge ? 1 : 0]}`;
}
