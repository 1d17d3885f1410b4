import { stat } from "node:fs/promises";
import { join } from "node:path";
import { counted } from "../../../common/counted.js";
import { designObjectKey, designVersionUrl } from "../../../common/designs/object-key.js";
import { log, logWarning } from "../../lib/log.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";
import type { CloudAccess } from "../../store/context.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import { findBrokenReferences } from "./broken-references.js";
import { listPublishableFiles, publishRefusal, repoRootRefusal } from "./design-files.js";
import { putDesignObject, uploadFailure } from "./design-object.js";

const UPLOADS_AT_ONCE = 6;
const SHOWN_FAILURES = 5;
const SHOWN_NAMES = 10;
const FIRST_PAGE = "index.html";

export interface DesignPublication {
  sourceDir: string;
  slug: string;
  version: number;
  /** `designsPublicUrl` and `designsBucket` of the organization. */
  r2BaseUrl: string | undefined;
  r2Bucket: string | undefined;
  brain: CloudAccess;
  /**
   * Whether this replaces a version that clients may have open. The index page is then uploaded last, so that it
   * doesn't appear before the files that it uses.
   */
  isReplaced?: boolean;
}

export interface Upload {
  url: string;
  /** A notice about files that pages use but that aren't published; null if there are none. */
  leftOut: string | null;
  uploaded: number;
  failed: { file: string; error: string }[];
}

export interface PublishedFolder extends Pick<Upload, "url" | "leftOut"> {
  version: number;
}

/** Uploads all publishable files of a folder, and returns the version's address. Throws if a file fails. */
export async function publishDesignToR2({
  r2BaseUrl,
  r2Bucket,
  ...publication
}: DesignPublication): Promise<PublishedFolder> {
  if (!r2BaseUrl?.trim()) throw new Error(ORG_NOT_SET_UP_MESSAGE);
  if (!r2Bucket?.trim())
    throw new Error(
      "Publishing to R2 needs the designs bucket the public URL is bound to, and none was given.",
    );
  const { url, leftOut, uploaded, failed } = await publishToR2({ ...publication, baseUrl: r2BaseUrl });
  if (failed.length === 0) return { url, version: publication.version, leftOut };
  const shown = failed.slice(0, SHOWN_FAILURES).map(({ file, error }) => `${file} (${error})`);
  throw new Error(`Published ${uploaded} file(s) but ${failed.length} failed: ${shown.join("; ")}`);
}

/** Uploads all publishable files of a folder. If one fails, continues with the others. */
export async function publishToR2({
  sourceDir,
  slug,
  version,
  baseUrl,
  brain,
  isReplaced = false,
  concurrency = UPLOADS_AT_ONCE,
}: Omit<DesignPublication, "r2BaseUrl" | "r2Bucket"> & {
  baseUrl: string;
  concurrency?: number;
}): Promise<Upload> {
  const folder = await stat(sourceDir).catch(() => null);
  if (!folder?.isDirectory()) throw new Error(`Source directory does not exist: ${sourceDir}`);
  const isRepo = await repoRootRefusal(sourceDir);
  if (isRepo) throw new Error(isRepo);
  const { files, skippedEntries, skippedFiles } = await listPublishableFiles(sourceDir);
  const refusal = await publishRefusal(sourceDir, files);
  if (refusal) throw new Error(refusal);
  const name = `${slug} v${version}`;
  if (skippedEntries + skippedFiles > 0)
    log(
      "publish-r2",
      `${name}: skipped ${skippedEntries} dotfile, ignored-folder or symlink entries and ${counted(skippedFiles, "file")} left out by type, name or link count`,
    );
  const leftOut = await describeLeftOut(sourceDir, files);
  if (leftOut) logWarning("publish-r2", `${name}: ${leftOut}`);

  const url = designVersionUrl(baseUrl, slug, version);
  const result: Upload = { url, leftOut, uploaded: 0, failed: [] };
  async function upload(file: string): Promise<void> {
    try {
      const key = designObjectKey(slug, version, file);
      if (!key) throw new Error("unsafe path, refused");
      await putDesignObject({ brain }, key, join(sourceDir, file));
      result.uploaded += 1;
    } catch (error) {
      result.failed.push({ file, error: uploadFailure(error) });
    }
  }
  // Upload the index page of a new version first, because its version number counts as taken as soon as the address
  // answers.
  if (!isReplaced) await upload(FIRST_PAGE);
  const others = files.filter((file) => file !== FIRST_PAGE);
  await mapInParallel(others, Math.max(1, concurrency), upload);
  if (isReplaced) await upload(FIRST_PAGE);
  return result;
}

async function describeLeftOut(sourceDir: string, files: readonly string[]): Promise<string | null> {
  const { missing, fromTop } = await findBrokenReferences(sourceDir, files);
  return joinAlerts(
    missing.length > 0
      ? `Files of this kind are not published, and links to them lead nowhere: ${listNames(missing)}.`
      : null,
    fromTop.length > 0
      ? `The pages can't load ${listNames(fromTop)} at this address. Build the site with relative addresses, then publish it again.`
      : null,
  );
}

function listNames(names: readonly string[]): string {
  const more = names.length > SHOWN_NAMES ? ` and ${names.length - SHOWN_NAMES} more` : "";
  return names.slice(0, SHOWN_NAMES).join(", ") + more;
}

/** Joins everything that the user should know about a live version into one text. Null if there is nothing. */
export function joinAlerts(...alerts: readonly (string | null)[]): string | null {
  return alerts.filter(Boolean).join(" ") || null;
}
