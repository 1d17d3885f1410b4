import { createHash } from "node:crypto";
import { chmod, lstat, mkdir, realpath, rm } from "node:fs/promises";
import { connect, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { basename, dirname, join } from "node:path";
import { withFileLock } from "../../server/lib/file-lock.js";

/** Holds the place of the one desktop application for a user and a data directory. */
export interface InstanceLock {
  /** From then on the next start opens a window of its own. */
  release(): Promise<void>;
}

const ANSWER_LIMIT_MS = 2_000;
const LOCK_TIMES = { staleMs: 5_000, patienceMs: 10_000 };

/**
 * Null when another instance runs: it was asked to show its window. A socket and not a file, since after a crash nobody
 * answers at it.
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

/** Short, since the path of a socket may have 104 bytes, and never in the data directory, which may still move. */
async function socketPath(dataDir: string, folder?: string): Promise<string> {
  const { uid, username } = userInfo();
  const name = createHash("sha256")
    .update(`${username}\n${await realPlaceOf(dataDir)}`)
    .digest("hex")
    .slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\plenara-${name}`;
  const own = folder ?? (await runtimeFolder(uid)) ?? join(tmpdir(), `plenara-${uid}`);
  await mkdir(own, { recursive: true, mode: 0o700 });
  const stats = await lstat(own);
  if (!stats.isDirectory() || stats.uid !== uid) throw new Error(`${own} belongs to another user.`);
  // Made with other rights, it could let others in.
  if (stats.mode & 0o077) await chmod(own, 0o700);
  return join(own, `plenara-${name}.sock`);
}

/** Links lead to one directory by several names. Before the first start it isn't there yet. */
async function realPlaceOf(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(await realPlaceOf(parent), basename(path));
  }
}

/**
 * Not by its variable: a start from `cron` or `su` lacks that, or has another user's, and must find the same socket. Two
 * instances with one browser folder take each other's windows.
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
    // Somebody holds the socket and says nothing: an instance that is busy.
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
      // One that stays connected would keep the lock from being released.
      socket.end("shown\n", () => socket.destroy());
      onSecondStart();
    });
    server.once("error", (error: NodeJS.ErrnoException) => {
      // Only a named pipe is taken here; nobody else may remove a socket.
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
