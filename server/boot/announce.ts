/**
 * Tells the user about a migration of their data or settings. Writes to standard error, because another program may be
 * reading standard output.
 */
export function announce(message: string): void {
  process.stderr.write(`Plenara: ${message}\n`);
}
