import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import type { FocusWatchEvent } from "../../../common/focus/live-events.js";
import { FolderWatcher } from "./folder-watcher.js";

let left = 3;
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const watch = (...args: Parameters<typeof fs.watch>) => {
    if (left-- > 0) return fs.watch(...args);
    throw Object.assign(new Error("System limit for number of file watchers reached"), { code: "ENOSPC" });
  };
  return { ...fs, watch };
});

it("polls the folder if the system can't watch any more folders", async () => {
  const folder = await mkdtemp(join(tmpdir(), "w-"));
  for (const name of ["a", "b", "c"]) await mkdir(join(folder, name));
  const events: FocusWatchEvent[] = [];
  const watcher = new FolderWatcher(folder, (event) => events.push(event), { pollMs: 10 });
  onTestFinished(() => watcher.close());
  await watcher.start();
  expect(events).toEqual([{ kind: "watch", mode: "polling", reason: "ENOSPC" }]);
  await writeFile(join(folder, "c/new"), "");
  await expect.poll(() => events.at(-1)).toMatchObject({ kind: "fs", change: "add", path: "c/new" });
});
