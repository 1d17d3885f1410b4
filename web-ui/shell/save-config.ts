import type { AppConfig } from "../../common/records/config.js";
import { server } from "../kit/rpc.js";
import { pageCache } from "./page-cache.js";

let lastWrite: Promise<unknown> = Promise.resolve();

/**
 * Writes one setting; undefined removes it. One write goes after another, so that each answer holds all changes
 * before it. It resolves when the page's configuration has the new value, and goes on when the dialog has closed.
 */
export function saveConfig(key: keyof AppConfig, value: unknown): Promise<void> {
  const write = lastWrite.then(() => send(key, value));
  lastWrite = write.catch(() => {});
  return write;
}

async function send(key: keyof AppConfig, value: unknown): Promise<void> {
  const config = await server.config.set.mutate({ key, value });
  // A read that began before the change would bring the old value back.
  await pageCache.config.get.cancel();
  pageCache.config.get.setData(undefined, config);
}
