/** A reader that left, as after `| head -1`, or a terminal that was closed, is no reason to stop the work half-way. */
export function surviveClosedOutputs(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
}
