/**
 * Tells the user what was changed for them before the program began to work. On standard error, since a program may
 * be waiting for this one's answer on the other.
 */
export function announce(message: string): void {
  process.stderr.write(`Plenara: ${message}\n`);
}
