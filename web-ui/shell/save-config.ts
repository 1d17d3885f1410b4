import type { AppConfig } from "../../common/records/config.js";
import { queryClient, type RpcOutputs, server } from "../kit/rpc.js";
import { pageCache } from "./page-cache.js";

/** The configuration as the server sends it to the page. */
export type StoredConfig = RpcOutputs["config"]["get"];

let lastWrite: Promise<unknown> = Promise.resolve();

/**
 * Saves one setting, or removes it if the value is undefined. Writes run one after another, so that each response
 * contains all earlier changes. A form passes the value that its editing `began` with, which keeps what others have
 * changed since. Resolves when the page's configuration has the new value. Continues even if the dialog is closed.
 */
export function saveConfig(key: keyof AppConfig, value: unknown, began?: unknown): Promise<void> {
  return runInOrder(() => send(key, value, began));
}

/**
 * Changes one part of a setting that has several parts, such as `cloud`. `next` gets the setting as the server has it
 * right before the write. This keeps what another control, another window or the server has changed in the meantime.
 */
export function changeConfig<Key extends keyof AppConfig>(
  key: Key,
  next: (stored: StoredConfig[Key]) => unknown,
): Promise<void> {
  return runInOrder(async () => {
    const stored = await server.config.get.query();
    await send(key, next(stored[key]));
  });
}

function runInOrder(write: () => Promise<void>): Promise<void> {
  const written = lastWrite.then(() => withConfigLock(write));
  lastWrite = written.catch(() => {});
  return written;
}

/**
 * Lets only one window write at a time. Browsers only offer locks on secure addresses, so on others, two windows may
 * still write within the same few milliseconds.
 */
async function withConfigLock(write: () => Promise<void>): Promise<void> {
  if (navigator.locks) await navigator.locks.request("plenara:config", write);
  else await write();
}

async function send(key: keyof AppConfig, value: unknown, began?: unknown): Promise<void> {
  const config = await server.config.set.mutate({ key, value, began });
  // Cancel a request that started before the change, because its response would bring the old value back.
  await pageCache.config.get.cancel();
  pageCache.config.get.setData(undefined, config);
  // Load other data again too, because any response of the server may depend on any setting.
  void queryClient.invalidateQueries({ predicate: ({ queryKey: [path] }) => mayDependOn(key, String(path)) });
}

/**
 * Procedures that aren't called again after a change, because they take too long. Their names are written as the query
 * library joins them.
 */
const LONG_SCANS = ["project,scanStaleGit", "project,scanBrainConflicts"];
/**
 * The procedure that signs the user in to a page of the organization. Called again only if the team cloud has changed,
 * because the page would load again.
 */
const PAGE_NOTE = "project,cloudPageNote";

function mayDependOn(key: keyof AppConfig, procedure: string): boolean {
  return !LONG_SCANS.includes(procedure) && (procedure !== PAGE_NOTE || key === "cloud");
}
