import { log } from "../../lib/log.js";
import { once } from "../../lib/once.js";
import { runProcess } from "../../lib/process/run-process.js";
import { processTree } from "../terminal/process-tree.js";

/** The ports where Node waits for a debugger. */
const DEBUGGER_PORTS = new Set([9229, 9230]);

const logUnavailable = once(() => {
  log(
    "run-project",
    "URL detection from ports is not available on Windows; using the server's own output",
    "warn",
  );
});

/**
 * Returns the address with the lowest port on which a process or its children accept connections. Null if there is
 * none, and always on Windows.
 */
export async function detectUrlFromPorts(pid: number): Promise<string | null> {
  if (process.platform === "win32") {
    logUnavailable();
    return null;
  }
  const pids = (await processTree([pid])).map((process) => process.pid);
  if (pids.length === 0) return null;
  const { stdout } = await runProcess("lsof", ["-nP", "-iTCP", "-sTCP:LISTEN", "-a", "-p", pids.join(",")]);
  const port = lowestPort(stdout);
  return port === null ? null : `http://localhost:${port}`;
}

/** Returns the lowest port in the output of `lsof`, except those of a debugger. Null if there is none. */
export function lowestPort(listing: string): number | null {
  const ports = [...listing.matchAll(/:(\d+) \(LISTEN\)/g)].map(([, port]) => Number(port));
  const [lowest] = ports.filter((port) => !DEBUGGER_PORTS.has(port)).sort((a, b) => a - b);
  return lowest ?? null;
}
