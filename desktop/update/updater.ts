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
  /** For tests. Defaults to the build that is running. */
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
  // Read this at the start, because another application may later make the link lead to a newer version.
  const installation = installationOf(root);
  let ready: { folder: string; version: string } | null = null;
  let underWay: { version: string; done: Promise<void> } | null = null;

  function putInPlace(): void {
    if (!ready) return;
    const { folder, version } = ready;
    ready = null;
    // An application with another data directory may have installed this or a later version in the meantime, or seen it
    // fail.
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
    const folder = await downloadRelease(release, feed, installation);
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
          // Don't download a version twice. After a sign-out and a new sign-in, there is another check while the first
          // download is still running.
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
      // If the update couldn't be installed, this starts the running version again.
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

/** Downloads, checks and unpacks a release next to the running version. Returns its folder. */
async function downloadRelease(
  release: Release,
  feed: UpdateFeed,
  installation: Installation,
): Promise<string> {
  const work = join(installation.home, `.update-${process.pid}-${release.version}`);
  const folder = folderOf(installation, release.version);
  // Use the existing folder if an application with another data directory has already installed this version.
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
    // Check again, because the download took a while, and another application may be running this version by now.
    if (await isNeeded(installation, folder)) return folder;
    await rm(folder, { recursive: true, force: true });
    await rename(fresh, folder);
    return folder;
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

/**
 * Writes everything to the disk. After a power cut, the program could otherwise be an empty file, which ends without an
 * error and shows nothing.
 */
async function flush(): Promise<void> {
  if (process.platform !== "win32") await runProcess("sync", [], { timeoutMs: FLUSH_LIMIT_MS });
}

/**
 * Throws unless the version's `plenara` command runs. We can't wait for the version's first window to test this,
 * because agents survive the restart and use the new command at once.
 */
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

/** Removes downloads that were interrupted because their process ended. */
async function removeAbandonedWork({ home }: Installation): Promise<void> {
  for (const name of await readdir(home)) {
    const owner = Number(WORK_FOLDER.exec(name)?.[1] ?? process.pid);
    if (!isRunning(owner)) await rm(join(home, name), { recursive: true, force: true });
  }
}

/** Downloads a file. Returns its SHA-256. */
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
      // Cancel the response, because its connection would stay open if the file can't be written, for example on a full
      // disk.
      void reader.cancel().catch(() => undefined);
    }
  }
  await pipeline(chunks, createWriteStream(path, { mode: 0o600 }));
  return hash.digest("hex");
}
