import { copyFile, mkdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ScannedForm } from "../../../../common/deploy/forms.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { findBrokenReferences } from "../../publish/broken-references.js";
import { listPublishableFiles, publishRefusal } from "../../publish/design-files.js";
import { type ManifestEntry, sha256Of } from "./manifest.js";
import { rewriteForms } from "./rewrite-forms.js";

export interface StagedSite {
  manifest: ManifestEntry[];
  bytes: number;
  forms: ScannedForm[];
  /** Files that the site's pages link to, but that the hosting doesn't serve. */
  leftOut: string[];
}

const MAX_FILE_BYTES = 25 * 1024 * 1024;
/** Matches files for working on the design, such as notes and references. They don't go live. */
const NOT_FOR_VISITORS = /(?:^|\/)refs\/|\.(?:yml|md)$/i;
/** The beginning of the text that replaces a large file in a repository with Git LFS. */
const POINTER = "version https://git-lfs";
const MAX_POINTER_BYTES = 1024;
/** The byte order mark at the beginning of a UTF-16 file. */
const UTF_16 = /^(?:\xff\xfe|\xfe\xff)/;

/**
 * Copies the files that will go live into `staging`, and returns them with their checksums. Throws if the site can't go
 * live like this.
 */
export async function stageSite(source: string, staging: string, signal: AbortSignal): Promise<StagedSite> {
  const files = (await listPublishableFiles(source)).files.filter((file) => !NOT_FOR_VISITORS.test(file));
  const refusal = await publishRefusal(source, files);
  if (refusal) throw new Error(refusal);
  const named = files
    .map((file) => ({ file, path: file.normalize("NFC") }))
    .sort((one, other) => (one.path < other.path ? -1 : one.path > other.path ? 1 : 0));
  for (const [index, { path }] of named.entries())
    if (path === named[index - 1]?.path)
      throw new Error(`${path} appears twice once its name is normalized.`);
  const unreachable = named.find(({ path }) => path.includes("\\"));
  if (unreachable)
    throw new Error(
      `${unreachable.path} has a backslash in its name, which addresses can't have. Rename it.`,
    );
  const sizes = await mapInParallel(
    named,
    FILES_AT_ONCE,
    async ({ file }) => (await stat(join(source, file))).size,
  );
  const large = named.find((_, index) => (sizes[index] ?? 0) > MAX_FILE_BYTES);
  if (large) throw new Error(`${large.path} is larger than 25 MiB; hosting serves files up to 25 MiB.`);

  await rm(staging, { recursive: true, force: true });
  await mkdir(staging, { recursive: true });
  const folders = new Set(named.map(({ path }) => dirname(path)));
  for (const folder of folders) await mkdir(join(staging, folder), { recursive: true });
  const staged = await mapInParallel(named, FILES_AT_ONCE, async ({ file, path }) => {
    signal.throwIfAborted();
    const target = join(staging, path);
    const forms = await stageFile(join(source, file), path, target);
    return { entry: { path, size: (await stat(target)).size, sha256: await sha256Of(target) }, forms };
  });
  const manifest = staged.map(({ entry }) => entry);
  return {
    manifest,
    bytes: manifest.reduce((sum, { size }) => sum + size, 0),
    forms: staged.flatMap(({ forms }) => forms),
    leftOut: (await findBrokenReferences(source, files, { hasOwnHost: true })).missing,
  };
}

/** Copies a file, and makes its forms send their data to the hosting. Returns its forms. */
async function stageFile(file: string, path: string, target: string): Promise<ScannedForm[]> {
  if (await isPointer(file)) {
    const reason = "is kept in Git LFS, and only a note of it lies in the repository";
    throw new Error(`${path} ${reason}. Commit the file itself.`);
  }
  const isPage = /\.html?$/i.test(path);
  const page = isPage ? await readFile(file, "latin1") : "";
  if (UTF_16.test(page))
    throw new Error(`${path} is written in UTF-16, in which its forms can't be found. Save it as UTF-8.`);
  const { html, forms } = await rewriteForms(path, page);
  const isChanged = forms.some(({ key }) => key !== null);
  await (isChanged ? writeFile(target, html, "latin1") : copyFile(file, target));
  return forms;
}

async function isPointer(file: string): Promise<boolean> {
  const { size } = await stat(file);
  return size <= MAX_POINTER_BYTES && (await readFile(file, "latin1")).startsWith(POINTER);
}
