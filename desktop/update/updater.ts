import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, readdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { isRunning } from "../../server/boot/ownership.js";
import { errorMessage } from "../../server/lib/log.js";
import { runProcess } from "../../server/lib/process/run-process.js";
import { getPkgVersion, programRoot } from "../../server/lib/program.js";
import type { Updater } from "../platform/types.js";
import { assertGenuine, fetchRelease, isAbove, type Release, readFeed, type UpdateFeed } from "./feed.js";
import {
  folderOf,
  type Installation,
  installationOf,
  isFailed,
  isNeeded,
  nextVersion,
  nodeOf,
  putOnTrial,
  removeOldVersions,
  STARTED_FILE,
  starterOf,
} from "./installation.js";

const DOWNLOAD_LIMIT_MS = 60 * 60_000;
const UNPACK_LIMIT_MS = 10 * 60_000;
const VERSION_LIMIT_MS = 60_000;
const FLUSH_LIMIT_MS = 60_000;
const WORK_FOLDER = /^\.update-(\d+)-/;

export interface UpdaterOptions {
  log(line: string): void;
  /** For tests; else as this build was packaged. */
  root?: string;
  version?: string;
  getFeed?: () => UpdateFeed;
  endProcess(code: number): void;
}

export function createUpdater({
  log,
  endProcess,
  root = programRoot(),
  version: runningVersion = getPkgVersion(),
  getFeed = readFeed,
}: UpdaterOptions): Updater & { putInPlace(): void } {
  // Now, since another application may let the link of the installation lead to a newer version.
  const installation = installationOf(root);
  let ready: { folder: string; version: string } | null = null;
  let underWay: { version: string; done: Promise<void> } | null = null;

  function putInPlace(): void {
    if (!ready) return;
    const { folder, version } = ready;
    ready = null;
    // An application with another data directory may have installed it or a later one meanwhile, or seen it fail.
    if (!isAbove(version, nextVersion(installation) ?? "") || isFailed(installation, version)) return;
    try {
      putOnTrial(installation, folder);
      log(`installed update ${version}`);
    } catch (error) {
      log(`update error: ${errorMessage(error)}`);
    }
  }

  async function prepare(release: Release, feed: UpdateFeed): Promise<void> {
    assertGenuine(release, feed);
    const folder = await bringIn(release, feed, installation);
    ready = { folder, version: release.version };
    await removeOldVersions(installation, folder).catch((error: unknown) =>
      log(`old versions could not be removed: ${errorMessage(error)}`),
    );
  }

  return {
    putInPlace,

    async check() {
      const feed = getFeed();
      const release = await fetchRelease(feed);
      if (!isAbove(release.version, ready?.version ?? runningVersion)) return null;
      if (isFailed(installation, release.version)) return null;
      return {
        version: release.version,
        async download() {
          // Who signs out and in again looks for updates anew, while the first download goes on.
          if (underWay?.version !== release.version) {
            const done = prepare(release, feed).finally(() => {
              if (underWay?.done === done) underWay = null;
            });
            underWay = { version: release.version, done };
          }
          await underWay.done;
        },
      };
    },

    quitAndInstall() {
      const wasReady = ready !== null;
      putInPlace();
      // Where that failed, the link still leads to this version.
      if (wasReady) {
        const starter = starterOf(installation);
        const isWindows = process.platform === "win32";
        spawn(starter, [], { detached: true, stdio: "ignore", shell: isWindows })
          .on("error", () => undefined)
          .unref();
      }
      endProcess(0);
    },
  };
}

/** Downloads, checks and unpacks a release beside the version that runs, and gives its folder. */
async function bringIn(release: Release, feed: UpdateFeed, installation: Installation): Promise<string> {
  const work = join(installation.home, `.update-${process.pid}-${release.version}`);
  const folder = folderOf(installation, release.version);
  // An application with another data directory was faster.
  if (await isNeeded(installation, folder)) return folder;
  await removeAbandonedWork(installation);
  await rm(work, { recursive: true, force: true });
  await mkdir(work, { mode: 0o700 });
  try {
    const archive = join(work, "archive");
    if ((await download(new URL(release.file, feed.url), archive)) !== release.sha256)
      throw new Error(`the download of version ${release.version} is damaged`);
    const unpacked = await runProcess("tar", ["-xzf", archive, "--no-same-owner", "-C", work], {
      timeoutMs: UNPACK_LIMIT_MS,
    });
    if (unpacked.code !== 0)
      throw new Error(`version ${release.version} could not be unpacked: ${unpacked.stderr.trim()}`);
    const fresh = join(work, `plenara-${release.version}`);
    await assertRuns(fresh, release.version);
    await writeFile(join(fresh, STARTED_FILE), "");
    await flush();
    // The download took a while, and another application may run this version by now.
    if (await isNeeded(installation, folder)) return folder;
    await rm(folder, { recursive: true, force: true });
    await rename(fresh, folder);
    return folder;
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

/** After a power cut, a program that was only written would be an empty file: it ends well, and shows nothing. */
async function flush(): Promise<void> {
  if (process.platform !== "win32") await runProcess("sync", [], { timeoutMs: FLUSH_LIMIT_MS });
}

/** Agents outlive the quit that puts a version in place, and go on with its `plenara` before any window shows it. */
async function assertRuns(folder: string, version: string): Promise<void> {
  const program = join(folder, "dist", "cli.js");
  const { code, stdout, stderr } = await runProcess(nodeOf(folder), [program, "--version"], {
    timeoutMs: VERSION_LIMIT_MS,
  });
  if (code !== 0 || stdout.trim() !== version)
    throw new Error(
      `version ${version} does not run on this computer: ${stderr.trim() || `exit code ${code}`}`,
    );
}

/** Who quits in the middle of a download leaves it behind. */
async function removeAbandonedWork({ home }: Installation): Promise<void> {
  for (const name of await readdir(home)) {
    const owner = Number(WORK_FOLDER.exec(name)?.[1] ?? process.pid);
    if (!isRunning(owner)) await rm(join(home, name), { recursive: true, force: true });
  }
}

/** Gives the SHA-256 of what came in. */
async function download(url: URL, path: string): Promise<string> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS) });
  if (!response.ok || !response.body) throw new Error(`the download failed with HTTP ${response.status}`);
  const hash = createHash("sha256");
  const reader = response.body.getReader();
  async function* chunks() {
    try {
      for (;;) {
        const { done, value } = await reader.read();
        if (done) return;
        hash.update(value);
        yield value;
      }
    } finally {
      // Where the disk is full, the rest would wait for its reader.
      void reader.cancel().catch(() => undefined);
    }
  }
  await pipeline(chunks, createWriteStream(path, { mode: 0o600 }));
  return hash.digest("hex");
}
