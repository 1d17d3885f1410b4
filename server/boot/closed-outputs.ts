/**
 * Keeps the program running if its output is closed, for example by `| head -1` or because the user closed the
 * terminal.
 */
export function surviveClosedOutputs(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
}
