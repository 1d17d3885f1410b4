import type { AppConfig } from "../../common/records/config.js";
import { queryClient, type RpcOutputs, server } from "../kit/rpc.js";
import { pageCache } from "./page-cache.js";

/** The configuration as the page gets it. */
export type StoredConfig = RpcOutputs["config"]["get"];

let lastWrite: Promise<unknown> = Promise.resolve();

/**
 * Writes one setting; undefined removes it. One write goes after another, so that each answer holds all changes
 * before it. A form says what its editing `began` from, and keeps what others changed. It resolves when the page's configuration has the new value, and goes on when the dialog has closed.
 */
export function saveConfig(key: keyof AppConfig, value: unknown, began?: unknown): Promise<void> {
  return inTurn(() => send(key, value, began));
}

/**
 * Changes a part of a setting that holds several, such as `cloud`. `next` gets the setting as the server has it when
 * its turn has come: what another control, another window or the server itself changed meanwhile stays.
 */
export function changeConfig<Key extends keyof AppConfig>(
  key: Key,
  next: (stored: StoredConfig[Key]) => unknown,
): Promise<void> {
  return inTurn(async () => {
    const stored = await server.config.get.query();
    await send(key, next(stored[key]));
  });
}

function inTurn(write: () => Promise<void>): Promise<void> {
  const written = lastWrite.then(() => beforeOtherWindows(write));
  lastWrite = written.catch(() => {});
  return written;
}

/** Without locks, as under some addresses, two windows may still write within the same few milliseconds. */
async function beforeOtherWindows(write: () => Promise<void>): Promise<void> {
  if (navigator.locks) await navigator.locks.request("plenara:config", write);
  else await write();
}

async function send(key: keyof AppConfig, value: unknown, began?: unknown): Promise<void> {
  const config = await server.config.set.mutate({ key, value, began });
  // A read that began before the change would bring the old value back.
  await pageCache.config.get.cancel();
  pageCache.config.get.setData(undefined, config);
  // Whatever the server says may depend on any setting.
  void queryClient.invalidateQueries({ predicate: ({ queryKey: [path] }) => mayDependOn(key, String(path)) });
}

/** By the names of their procedures, as the query library joins them. */
const LONG_SCANS = ["project,scanStaleGit", "project,scanBrainConflicts"];
/** Signs a page of the organization in, which would load anew with another one. */
const PAGE_NOTE = "project,cloudPageNote";

function mayDependOn(key: keyof AppConfig, procedure: string): boolean {
  return !LONG_SCANS.includes(procedure) && (procedure !== PAGE_NOTE || key === "cloud");
}
