import { mkdir, readFile, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { threadSlices } from "../../agents/git/thread-time.js";
import { bugRowKey } from "../../agents/memory/bug-rows.js";
import { getSyncWrittenDir } from "../../store/paths.js";

type Kind = "keys" | "removed";

/** Returns the keys of the rows in a workspace's bug log that the sync wrote, and not the session. */
export function readSyncWrittenBugKeys(workspace: string, bugLogPath: string): Promise<ReadonlySet<string>> {
  return readKeys("keys", workspace, bugLogPath);
}

export function readSyncRemovedBugKeys(workspace: string, bugLogPath: string): Promise<ReadonlySet<string>> {
  return readKeys("removed", workspace, bugLogPath);
}

/**
 * Records which rows of a bug log the sync adds and removes. Call this before writing the file. After a crash in
 * between, a teammate's rows would otherwise count as the session's.
 */
export async function noteSyncedBugRows(
  workspace: string,
  key: string,
  before: string | null,
  after: string,
): Promise<void> {
  const slices = threadSlices();
  await slices.next();
  const old = rowKeysOf(before ?? "");
  await slices.next();
  const now = rowKeysOf(after);
  const without = (keys: Set<string>, others: Set<string>) => [...keys].filter((row) => !others.has(row));
  await addKeys(fileOf("keys", workspace, key), without(now, old));
  await addKeys(fileOf("removed", workspace, key), without(old, now));
}

function rowKeysOf(text: string): Set<string> {
  const log = parseJson(text);
  const rows: unknown[] = isObject(log) && Array.isArray(log.bugs) ? log.bugs : [];
  return new Set(rows.map(bugRowKey).filter((row) => row !== null));
}

const fileOf = (kind: Kind, workspace: string, key: string) =>
  join(getSyncWrittenDir(workspace), `${key}.${kind}.json`);

async function readKeys(kind: Kind, workspace: string, path: string): Promise<Set<string>> {
  const files = [
    fileOf(kind, workspace, path),
    // A card with several repositories is synced from the folder that contains them, so its rows are recorded for that
    // folder.
    fileOf(kind, dirname(workspace), join(basename(workspace), path)),
  ];
  return new Set((await Promise.all(files.map(readList))).flat());
}

async function readList(file: string): Promise<string[]> {
  const keys = parseJson(await readFile(file, "utf8").catch(() => ""));
  return Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
}

async function addKeys(file: string, keys: readonly string[]): Promise<void> {
  if (keys.length === 0) return;
  const all = new Set([...(await readList(file)), ...keys]);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify([...all].sort()));
}
