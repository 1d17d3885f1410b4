/*
 * Rebuilds `dist` when the sources no longer match the stamp that the last successful build left
 * there. `buildIfStale` removes that stamp before it builds and writes the new one at the very
 * end, so a failed or interrupted build leaves none and the next call builds again. Files of
 * earlier builds stay for a while, and their modification times decide when they go.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { ROOT } from "./run.mjs";
import { filesBelow, stampOf } from "./source-files.mjs";

const DIST = join(ROOT, "dist");
const STAMP = join(DIST, ".built-from");
const SOURCES = [
  "common",
  "server",
  "cli",
  "mcp",
  "desktop",
  "web-ui",
  "docs/user",
  "package-lock.json",
  "vite.config.ts",
  "scripts/bundle.mjs",
  "scripts/join-chunks.mjs",
  "scripts/notices.mjs",
];

/** How long files from earlier builds are kept, because programs that are still running may load them. */
const OLD_CHUNKS_KEPT_MS = 24 * 60 * 60 * 1000;

/**
 * Files are written before the stamp, so those up to this much older than it still count as part
 * of its build.
 */
const LONGEST_BUILD_MS = 10 * 60 * 1000;

const currentStamp = () => stampOf(SOURCES.map((name) => join(ROOT, name)));

export const isBuildCurrent = () => readText(STAMP) === currentStamp();

export async function buildIfStale({ isForced = false } = {}) {
  // Taken before the build, so that a source edited meanwhile makes the result stale instead of
  // passing as built.
  const stamp = currentStamp();
  if (!isForced && readText(STAMP) === stamp) return true;
  console.error("Building…");
  // Must run before the stamp is removed, because it reads the stamp's time.
  keepLastBuild();
  rmSync(STAMP, { force: true });
  const { buildPrograms, buildPage } = await import("./bundle.mjs");
  try {
    const [programs, page] = await Promise.all([buildPrograms(DIST), buildPage()]);
    const { writeNotices } = await import("./notices.mjs");
    writeNotices(join(DIST, "web-ui", "third-party-notices.txt"), [...programs.inputs, ...page.inputs]);
    removeOldChunks(programs.outputs);
  } catch (error) {
    console.error(error.message);
    return false;
  }
  mkdirSync(DIST, { recursive: true });
  writeFileSync(STAMP, stamp);
  return true;
}

/**
 * Marks the files of the last build as recently used. Programs that run from it, such as an agent's tool servers, load
 * some of them only later.
 */
function keepLastBuild() {
  // With a stamp from 12:00, a file written at 11:55 is marked, while one from 11:40 keeps its
  // time and goes on ageing.
  const builtAt = statSync(STAMP, { throwIfNoEntry: false })?.mtimeMs;
  if (builtAt === undefined) return;
  const now = new Date();
  for (const path of filesBelow(DIST))
    if (statSync(path).mtimeMs > builtAt - LONGEST_BUILD_MS) utimesSync(path, now, now);
}

function removeOldChunks(current) {
  const others = ["web-ui", "package"].map((name) => join(DIST, name));
  for (const path of filesBelow(DIST)) {
    if (others.some((folder) => path.startsWith(folder)) || current.includes(path) || path === STAMP)
      continue;
    // Files that `keepLastBuild` has just marked are almost new here, so they outlast the build
    // that replaces them by about a day.
    if (Date.now() - statSync(path).mtimeMs <= OLD_CHUNKS_KEPT_MS) continue;
    rmSync(path);
    if (readdirSync(dirname(path)).length === 0) rmdirSync(dirname(path));
  }
}

/**
 * Returns null if the file can't be read. That equals no stamp, so a missing one means that a
 * build is due.
 */
function readText(path) {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return null;
  }
}
