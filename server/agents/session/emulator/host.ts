import { createHash } from "node:crypto";
import { createServer } from "node:net";
import { runProcess } from "../../../lib/process/run-process.js";
import { wait } from "../../../lib/wait.js";
import { getDataDir } from "../../../store/paths.js";

export const DOCKER_TIMEOUT_MS = 15_000;

const READY_POLL_MS = 250;

/** What a card's AWS emulator needs from this machine. */
export interface EmulatorHost {
  platform: NodeJS.Platform;
  /** Distinguishes the emulators of this data directory from those of another one on the same machine. */
  owner: string;
  /** Runs `docker`. Never throws. */
  exec(args: readonly string[], timeoutMs: number): Promise<DockerResult>;
  freePort(): Promise<number>;
  /** Checks whether an address answers with 200 in time. */
  waitReady(url: string, timeoutMs: number): Promise<boolean>;
}

export interface DockerResult {
  /** -1 if there is no exit code. */
  code: number;
  stdout: string;
  stderr: string;
}

export function dockerHost(): EmulatorHost {
  return {
    platform: process.platform,
    owner: createHash("sha256").update(getDataDir()).digest("hex").slice(0, 12),
    exec: runDocker,
    freePort,
    waitReady,
  };
}

async function runDocker(args: readonly string[], timeoutMs: number): Promise<DockerResult> {
  const { code, stdout, stderr, timedOut } = await runProcess("docker", args, { timeoutMs });
  if (code === 0 || stderr.trim()) return { code, stdout, stderr };
  const reason = timedOut ? `docker did not finish within ${timeoutMs / 1000} s` : "docker gave no reason";
  return { code, stdout, stderr: reason };
}

function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer();
    server.once("error", reject);
    server.listen(0, "127.0.0.1", () => {
      const address = server.address();
      server.close(() => {
        if (typeof address === "object" && address) resolve(address.port);
        else reject(new Error("the system gave none"));
      });
    });
  });
}

async function waitReady(url: string, timeoutMs: number): Promise<boolean> {
  const deadline = Date.now() + timeoutMs;
  while (Date.now() < deadline) {
    try {
      const signal = AbortSignal.timeout(Math.max(1, deadline - Date.now()));
      const response = await fetch(url, { signal });
      await response.body?.cancel();
      if (response.status === 200) return true;
    } catch {
      // The emulator isn't ready yet.
    }
    await wait(READY_POLL_MS);
  }
  return false;
}
