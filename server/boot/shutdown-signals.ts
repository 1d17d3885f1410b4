import { activeRuns, type BrainLoadRun } from "../cloud/brain-load/runs.js";

interface SignalDependencies {
  shutdown(): Promise<unknown>;
  exit(code: number): void;
  /** The running brain loads, which would fail if the server stopped. */
  running(): readonly BrainLoadRun[];
  log(text: string): void;
  warn(text: string): void;
}

/** Returns the handler for all signals that ask the server to end. */
export function createShutdownSignalHandler({ shutdown, exit, running, log, warn }: SignalDependencies) {
  let isStopping = false;
  return (signal: NodeJS.Signals): void => {
    if (!isStopping) {
      const runs = running();
      // Refuse SIGTERM during a brain load, because it comes from programs, which can ask again later.
      if (signal === "SIGTERM" && runs.length > 0) {
        warn(
          `[shutdown] refused ${signal}: a brain load runs for ${runs.map(describe).join(", ")}. ` +
            "Restart after it ends, or send SIGINT to stop it as failed.",
        );
        return;
      }
      isStopping = true;
      log("\nShutting down...");
    }
    const end = () => exit(0);
    shutdown().then(end, end);
  };
}

function describe({ client, runId }: BrainLoadRun): string {
  return runId === null ? `${client} (starting)` : `${client} (run ${runId})`;
}

export function installSignalHandlers(shutdown: () => Promise<unknown>): void {
  const handle = createShutdownSignalHandler({
    shutdown,
    exit: (code) => process.exit(code),
    running: activeRuns,
    log: (text) => process.stdout.write(`${text}\n`),
    warn: (text) => process.stderr.write(`${text}\n`),
  });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, handle);
}
