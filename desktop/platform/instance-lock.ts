import { createHash } from "node:crypto";
import { chmod, lstat, mkdir, realpath, rm } from "node:fs/promises";
import { connect, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { basename, dirname, join } from "node:path";
import { withFileLock } from "../../server/lib/file-lock.js";

/** Ensures that only one desktop application runs per user and data directory. */
export interface InstanceLock {
  /** After this, the next start opens a window of its own. */
  release(): Promise<void>;
}

const ANSWER_LIMIT_MS = 2_000;
const LOCK_TIMES = { staleMs: 5_000, patienceMs: 10_000 };

/**
 * Takes the lock. If another instance has it, asks that one to show its window and returns null. The lock is a socket
 * and not a file, because after a crash nobody answers at a socket.
 */
export async function takeInstanceLock(
  dataDir: string,
  onSecondStart: () => void,
  folder?: string,
): Promise<InstanceLock | null> {
  const path = await socketPath(dataDir, folder);
  if (process.platform === "win32") return listen(path, onSecondStart);
  return withFileLock(path, LOCK_TIMES, async () => {
    if (await askToShow(path)) return null;
    await rm(path, { force: true });
    return listen(path, onSecondStart);
  });
}

/**
 * Returns a short path, because a socket's path may only have 104 bytes. It is never in the data directory, because a
 * migration may still move that directory.
 */
async function socketPath(dataDir: string, folder?: string): Promise<string> {
  const { uid, username } = userInfo();
  const name = createHash("sha256")
    .update(`${username}\n${await resolveLinks(dataDir)}`)
    .digest("hex")
    .slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\plenara-${name}`;
  const own = folder ?? (await runtimeFolder(uid)) ?? join(tmpdir(), `plenara-${uid}`);
  await mkdir(own, { recursive: true, mode: 0o700 });
  const stats = await lstat(own);
  if (!stats.isDirectory() || stats.uid !== uid) throw new Error(`${own} belongs to another user.`);
  // Remove the rights of other users in case the folder already existed. Otherwise they could connect to the socket.
  if (stats.mode & 0o077) await chmod(own, 0o700);
  return join(own, `plenara-${name}.sock`);
}

/**
 * Resolves links, because they can give a directory several names. Also works before the first start, when the
 * directory doesn't exist yet.
 */
async function resolveLinks(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(await resolveLinks(parent), basename(path));
  }
}

/**
 * Returns the user's runtime folder. Null if there is none. Ignores `XDG_RUNTIME_DIR`, because a start from `cron` or
 * `su` lacks it or has another user's. All starts must find the same socket, otherwise two instances with one browser
 * folder would take each other's windows.
 */
async function runtimeFolder(uid: number): Promise<string | null> {
  const folder = `/run/user/${uid}`;
  const stats = await lstat(folder).catch(() => null);
  return stats?.isDirectory() && stats.uid === uid ? folder : null;
}

function askToShow(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path);
    const settle = (isThere: boolean) => {
      socket.destroy();
      resolve(isThere);
    };
    // An instance that holds the socket but doesn't answer is just busy, so it counts as running.
    socket.setTimeout(ANSWER_LIMIT_MS, () => settle(true));
    socket.once("data", () => settle(true));
    socket.once("error", () => settle(false));
    socket.once("end", () => settle(false));
  });
}

function listen(path: string, onSecondStart: () => void): Promise<InstanceLock | null> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on("error", () => undefined);
      // Close the connection at once, because the lock can't be released while a client is connected.
      socket.end("shown\n", () => socket.destroy());
      onSecondStart();
    });
    server.once("error", (error: NodeJS.ErrnoException) => {
      // Another instance was quicker. This only happens with a named pipe, because the file lock prevents it for
      // sockets.
      if (process.platform === "win32" && error.code === "EADDRINUSE")
        void askToShow(path).then(() => resolve(null));
      else reject(error);
    });
    server.listen(path, () => resolve({ release: () => closeServer(server) }));
    server.unref();
  });
}

function closeServer(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
  });
}
