import { setTimeout as sleep } from "node:timers/promises";
import { type ProgramOptions, type RunningProgram, runProgram, startProgram } from "./program.js";
import { freePort, type Sandbox } from "./sandbox.js";

/** The program's server. `stop()` ends it as a user does, `kill()` as a crash does. */
export interface RunningServer extends RunningProgram {
  port: number;
  url: string;
}

export interface ServerOptions extends Omit<ProgramOptions, "input"> {
  /** Written to the sandbox's configuration. Defaults to a free port. */
  port?: number;
}

const START_LIMIT_MS = 60_000;

/** Starts the server of a sandbox, and waits until it responds. */
export async function startServer(sandbox: Sandbox, options: ServerOptions = {}): Promise<RunningServer> {
  const port = options.port ?? (await freePort());
  const set = await runProgram(sandbox, ["config", "set", "port", String(port)], options);
  if (set.code !== 0) throw new Error(`The port could not be set:\n${set.stdout}${set.stderr}`);

  const program = startProgram(sandbox, ["--no-open"], options);
  const url = `http://127.0.0.1:${port}`;
  const deadline = Date.now() + (options.timeoutMs ?? START_LIMIT_MS);
  while (!(await isHealthy(url))) {
    const over = program.child.exitCode !== null || program.child.signalCode !== null;
    if (over || Date.now() > deadline) {
      const { stdout, stderr } = await program.kill();
      throw new Error(`The server ${over ? "ended" : "did not answer"}:\n${stdout}${stderr}`);
    }
    await sleep(25);
  }
  // Another program may have taken the port and responded instead.
  await program.waitForOutput(url);
  return { ...program, port, url };
}

async function isHealthy(url: string): Promise<boolean> {
  try {
    const answer = await fetch(`${url}/api/health`, { signal: AbortSignal.timeout(2_000) });
    await answer.body?.cancel();
    return answer.ok;
  } catch {
    return false;
  }
}
