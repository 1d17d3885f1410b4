import { lstat, readdir, realpath, rm, rmdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { MAX_BOARD_IMAGE_BYTES } from "../../common/lab/limits.js";
import { type Blueprint, designIdSchema } from "../../common/records/blueprint.js";
import { realPathOf } from "../agents/git/refs.js";
import { KeyedQueue } from "../lib/keyed-queue.js";
import { isInside } from "../lib/paths-inside.js";
import { getBlueprintImageTmpDir } from "../store/paths.js";
import { asRequestError, existingFolder, type LabContext, withBlueprint } from "./context.js";
import type { BoardImage } from "./repository/board-images.js";
import { type ConversionResult, convertLegacyBlueprints } from "./repository/convert-legacy.js";
import { type SyncResult, syncBlueprintFiles } from "./repository/sync-files.js";

const KEEP_UPLOADS_MS = 60 * 60_000;

/**
 * Runs one sync at a time for each blueprint and each folder. Otherwise the images of one sync could end up next to the
 * text of another.
 */
const queue = new KeyedQueue();

/** Writes a blueprint into its repository, with the images that were uploaded for it. */
export function syncBlueprint(
  ctx: LabContext,
  input: { blueprintId: string; images?: readonly BoardImage[] },
): Promise<SyncResult> {
  const { blueprintId, images = [] } = input;
  return queue.run(blueprintId, async () => {
    const blueprint = await withBlueprint(ctx, input, (store, { id }) => store.ensureSyncSlug(id));
    try {
      const checked = await asRequestError(() => checkSyncImages(blueprint, images));
      return await withFolderQueue(blueprint.linkedDir, () => syncBlueprintFiles(blueprint, checked));
    } finally {
      await removeUploads(blueprintId, images).catch(() => undefined);
    }
  });
}

/**
 * Removes the images of this sync, and old files from interrupted syncs. Keeps newer files, because another window may
 * have uploaded them for the next sync.
 */
async function removeUploads(blueprintId: string, images: readonly BoardImage[]): Promise<void> {
  const area = getBlueprintImageTmpDir(blueprintId);
  const given = images.map(({ sourcePath }) => basename(sourcePath));
  for (const name of await readdir(area)) {
    const path = join(area, name);
    const isOld = async () => Date.now() - (await lstat(path)).mtimeMs > KEEP_UPLOADS_MS;
    if (given.includes(name) || (await isOld())) await rm(path, { recursive: true, force: true });
  }
  await rmdir(area);
}

/** Moves a folder's blueprints from the old file layout to the current one, and adds missing ones to the library. */
export async function convertLegacy(ctx: LabContext, input: { dir: string }): Promise<ConversionResult> {
  const dir = await existingFolder(input.dir);
  const store = await ctx.getBlueprintStore();
  return withFolderQueue(dir, () => convertLegacyBlueprints(dir, store));
}

async function withFolderQueue<T>(folder: string, task: () => Promise<T>): Promise<T> {
  return queue.run(await realPathOf(folder), task);
}

/**
 * Checks the images of a sync. Their paths come from the page, and only files that were uploaded for this blueprint may
 * get into the repository.
 */
async function checkSyncImages(
  { id, boards }: Blueprint,
  images: readonly BoardImage[],
): Promise<BoardImage[]> {
  if (images.length === 0) return [];
  const area = await realpath(getBlueprintImageTmpDir(id)).catch(() => null);
  if (area === null) throw new Error("No uploaded images found");
  const checked = new Map<string, BoardImage>();
  for (const { boardKey, sourcePath } of images) {
    if (!designIdSchema.safeParse(boardKey).success) throw new Error(`Invalid board key: ${boardKey}`);
    if (!Object.hasOwn(boards, boardKey)) throw new Error(`Unknown board: ${boardKey}`);
    if (checked.has(boardKey)) throw new Error(`Duplicate board: ${boardKey}`);
    checked.set(boardKey, { boardKey, sourcePath: await checkUpload(area, resolve(sourcePath)) });
  }
  return [...checked.values()];
}

async function checkUpload(area: string, path: string): Promise<string> {
  const name = basename(path);
  if (name.startsWith("-")) throw new Error("Invalid image filename");
  const folder = await realpath(dirname(path)).catch(() => null);
  if (folder === null || !isInside(folder, area)) throw new Error("Image path outside the upload area");
  const file = join(folder, name);
  const stats = await lstat(file).catch(() => null);
  if (stats?.isSymbolicLink()) throw new Error(`Image path is a symlink: ${name}`);
  if (!stats?.isFile()) throw new Error(`Uploaded image missing: ${name}`);
  if (stats.size > MAX_BOARD_IMAGE_BYTES) throw new Error(`Image too large: ${name}`);
  return file;
}
