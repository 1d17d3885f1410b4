import { readFile, rm, writeFile } from "node:fs/promises";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { isObject } from "../../common/json.js";
import { replaceFile } from "../lib/atomic-write.js";
import { errorCode } from "../lib/file-error.js";
import { STATE_FILE_LOCK, takeFileLock, withFileLock } from "../lib/file-lock.js";
import { isPortFree } from "../lib/is-port-free.js";
import { wait } from "../lib/wait.js";
import { dataOwner } from "../store/data-owner.js";
import { ensureDir, readJsonFile } from "../store/json-file.js";
import { getDataDir } from "../store/paths.js";
import { askHealth, isClosing, isOthersServer, namesPlenara } from "./probe-server.js";
import { answerIfAsked, CHECK_EVERY_MS, isAnswered } from "./sign-of-life.js";

/** Which server uses the data directory. */
export interface OwnerRecord {
  pid: number;
  port: number;
  version: string;
  startedAt: string;
  /**
   * The name of the computer or container, for messages. Don't recognise a computer by it, because names can be the
   * same, and can change. Missing in records of earlier versions.
   */
  host?: string;
}

export interface Ownership {
  record: OwnerRecord;
  /** Lets the next server check the record. Call this when this server listens on its port, or has given up. */
  release(): Promise<void>;
}

export class ServerOwnershipError extends Error {
  override name = "ServerOwnershipError";
  readonly code = "SERVER_OWNED";
  readonly pid: number | null;
  readonly port: number;

  constructor({ pid, port, message }: { pid: number | null; port: number; message?: string }) {
    const who = pid === null ? "" : ` (pid ${pid})`;
    super(message ?? `Another plenara server${who} already owns this data directory on port ${port}`);
    this.pid = pid;
    this.port = port;
  }
}

const MAX_PORT = 65_535;
const HOLDER_LIMIT_MS = 1_000;
const RECHECK_AFTER_MS = 200;

/** This process's own record, while it is the server. */
let own: OwnerRecord | null = null;

const ownerPath = () => join(getDataDir(), "owner.json");

/**
 * Returns the path of a file that only this computer or container has, even if others share the data directory. The
 * file survives a power cut.
 */
const herePath = async () =>
  join(tmpdir() === "/tmp" ? "/var/tmp" : tmpdir(), `plenara-${await dataOwner()}`);

/**
 * Makes this process the owner of the data directory. Throws if another server is using it. The process has to listen
 * on the port before it releases the lock.
 */
export async function acquireServerOwnership(port: number, version: string): Promise<Ownership> {
  await ensureDir(getDataDir());
  const lock = await takeFileLock(ownerPath(), STATE_FILE_LOCK);
  const release = () => lock.release().catch(() => undefined);
  try {
    await assertNotOwned();
    const record = { pid: process.pid, port, version, startedAt: new Date().toISOString(), host: hostname() };
    await replaceFile(ownerPath(), `${JSON.stringify(record, null, 2)}\n`);
    await noteHere(record);
    own = record;
    void answerOthers(record);
    return { record, release };
  } catch (error) {
    await release();
    throw error;
  }
}

/** Throws if another server is using the data directory. */
export async function assertNotOwned(): Promise<void> {
  const owner = await findLiveOwner();
  if (owner && owner.pid !== process.pid) throw new ServerOwnershipError(owner);
}

/**
 * Waits for the old server if that is still closing, because users often stop the program and start it again at once.
 */
export async function waitForClosingServer(limitMs: number): Promise<void> {
  for (let waitedMs = 0; waitedMs < limitMs; waitedMs += RECHECK_AFTER_MS) {
    const owner = await findLiveOwner();
    const answer = owner && (await askHealth(owner.port, HOLDER_LIMIT_MS));
    if (!answer || !isClosing(answer)) return;
    await wait(RECHECK_AFTER_MS);
  }
}

/**
 * Returns the record of the server that uses the data directory, or used it last. Null if there is none, or if it is
 * damaged.
 */
export async function readOwnerRecord(): Promise<OwnerRecord | null> {
  const record = await readJsonFile<unknown>(ownerPath());
  if (!isObject(record)) return null;
  const { pid, port, version, startedAt, host } = record;
  if (!isWholeNumber(pid, 1) || !isWholeNumber(port, 0, MAX_PORT)) return null;
  if (typeof version !== "string" || typeof startedAt !== "string") return null;
  return { pid, port, version, startedAt, ...(typeof host === "string" && { host }) };
}

/**
 * Returns the server that uses the data directory now: its process is running, and its port is in use. Null if there is
 * none. Throws if it runs on another computer or in another container, because it can't be reached from here.
 */
export async function findLiveOwner(): Promise<OwnerRecord | null> {
  const record = await readOwnerRecord();
  if (!record) return null;
  if (await isLiveHere(record)) return record;
  const { host, port } = record;
  if (!host || (await wasHere(record))) return null;
  const isLive = await isAnswered(ownerPath(), host);
  // Another server may have taken over in the meantime, so check that server.
  if (!(await isStill(record))) return findLiveOwner();
  if (!isLive) return null;
  const message = `Plenara already runs on ${host} with the same data. End its agents there and stop it first.`;
  throw new ServerOwnershipError({ pid: null, port, message });
}

/**
 * Records that the server runs on this computer. If that fails, the next start after a crash has to wait for a few
 * seconds. Every account can write to this folder, so don't follow symlinks.
 */
async function noteHere({ startedAt }: OwnerRecord): Promise<void> {
  const path = await herePath();
  await rm(path, { force: true }).catch(() => undefined);
  await writeFile(path, startedAt, { flag: "wx", mode: 0o600 }).catch(() => undefined);
}

async function wasHere({ startedAt }: OwnerRecord): Promise<boolean> {
  return (await readFile(await herePath(), "utf8").catch(() => null)) === startedAt;
}

async function isLiveHere({ pid, port }: OwnerRecord): Promise<boolean> {
  return isRunning(pid) && !(await isPortFree(port)) && !(await isTakenOver(port));
}

async function answerOthers(record: OwnerRecord): Promise<void> {
  while (own === record) {
    await answerIfAsked(ownerPath(), () => isStill(record));
    await wait(CHECK_EVERY_MS, { unref: true });
  }
}

async function isStill({ pid, startedAt }: OwnerRecord): Promise<boolean> {
  const record = await readOwnerRecord();
  return record?.pid === pid && record.startedAt === startedAt;
}

/**
 * Whether the port now belongs to another program, or to another account's server. The recorded process id doesn't
 * prove anything, because after a power cut it can belong to any program.
 */
async function isTakenOver(port: number): Promise<boolean> {
  const answer = await askHealth(port, HOLDER_LIMIT_MS);
  if (!answer) return false;
  if (answer.status < 500 && answer.status !== 403 && !namesPlenara(answer)) return true;
  // Root may use another account's data, so that account's server counts as the owner.
  return process.geteuid?.() !== 0 && (await isOthersServer(answer));
}

/** Releases the data directory, if this process still owns it. */
export async function releaseServerOwnership(): Promise<void> {
  const record = own;
  own = null;
  if (!record) return;
  try {
    await withFileLock(ownerPath(), STATE_FILE_LOCK, async () => {
      if (!(await isStill(record))) return;
      await rm(ownerPath(), { force: true });
      await rm(await herePath(), { force: true });
    });
  } catch {
    // The next server notices that this process is gone.
  }
}

function isWholeNumber(value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isInteger(value) && Number(value) >= least && Number(value) <= most;
}

/** If the process belongs to another user, the system refuses the signal. That also proves that it exists. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return errorCode(error) === "EPERM";
  }
}
