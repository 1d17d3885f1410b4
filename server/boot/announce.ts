/**
 * Tells the user what was changed before the program started to work. Uses standard error, because another program may
 * be reading this one's standard output.
 */
export function announce(message: string): void {
  process.stderr.write(`Plenara: ${message}\n`);
}
