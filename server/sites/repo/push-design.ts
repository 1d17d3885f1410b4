import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { type DesignLocation, designLocationOf, repoPathOf } from "../../../common/designs/repo-path.js";
import { isSeedPage } from "../../../common/designs/seed-page.js";
import { classifyDnaGitError, type DnaPushResult } from "../../../common/designs/sync-failure.js";
import { isObject, parseJson } from "../../../common/json.js";
import { cardDesignOutputPath } from "../../agents/designs/design-output.js";
import { errorMessage } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { listDesignRepoFiles } from "../publish/design-files.js";
import { cloneGitLine } from "./clone-git.js";
import { copyDesignIntoRepo, type DnaPushInput, repoPathOfInput } from "./copy-design.js";
import { type DesignRepo, withDesignRepo } from "./design-repo.js";
import { DnaGitError } from "./dna-git-error.js";
import { mergeDnaRecord } from "./dna-record.js";
import { beginUpload, endUpload, uploadMark } from "./pending-uploads.js";

export interface PushOptions {
  /**
   * Called if another design of the client already has this version number or a higher one. Returns a version above
   * `highest`, with its address.
   */
  nextVersion?(highest: number): Promise<{ version: number; url: string }>;
  /**
   * Whether the pages are uploaded after the push. The push is then recorded until `endUpload`, so that it can be
   * undone.
   */
  isUploadNext?: boolean;
  /** Checks the newest state of the repository before anything is replaced. Throws to stop the push. */
  check?(dir: string): Promise<void>;
}

export interface PushedDesign extends DnaPushResult, Partial<Pick<DnaPushInput, "version" | "url">> {
  /** The id of the git tree with the pushed pages. The tree is in the shared clone. */
  tree?: string;
  /** The id of the upload that follows the push. */
  upload?: string;
}

/**
 * Returns the folder with what the card has built on this machine. Null if there is nothing, or only the seed page that
 * every worktree starts with.
 */
export async function localOutputOf(
  { outputDir, cardId }: Pick<DnaPushInput, "outputDir" | "cardId">,
  outputSlug?: string | null,
): Promise<string | null> {
  const given = outputDir && (await stat(outputDir).catch(() => null)) ? outputDir : null;
  const folder = given ?? (await cardDesignOutputPath(cardId, outputSlug));
  if (!folder) return null;
  const files = await listDesignRepoFiles(folder);
  if (files.length === 0) return null;
  const isOnlySeed =
    files.length === 1 &&
    files[0] === "index.html" &&
    isSeedPage(await readFile(join(folder, "index.html"), "utf8").catch(() => ""));
  return isOnlySeed ? null : folder;
}

/**
 * Copies a design into the shared repository and pushes it. Errors become part of the result, except if the user has to
 * allow a folder first.
 */
export async function pushDesignToDnaRepo(input: DnaPushInput, options?: PushOptions): Promise<PushedDesign> {
  const source = await localOutputOf(input);
  if (!source)
    return {
      pushed: false,
      repoPath: repoPathOfInput(input),
      reason: "no local output to push",
      code: "no-output",
    };
  return pushFolder(input, source, "publish", "", options);
}

/** Commits a folder as a design and pushes it. The commit message names the version. */
export async function pushFolder(
  input: DnaPushInput,
  source: string,
  verb: string,
  remark = "",
  { nextVersion, check, isUploadNext = false }: PushOptions = {},
): Promise<PushedDesign> {
  const location = designLocationOf(input.clientSlug, input.title, input.cardId);
  const repoPath = repoPathOf(location);
  try {
    return await withDesignRepo(async (repo) => {
      await check?.(repo.dir);
      let { version, url } = input;
      const { copied, reason, code = "no-output" } = await copyDesignIntoRepo(repo.dir, input, source);
      if (!copied) return { pushed: false, repoPath, reason, code };
      const upload = isUploadNext ? await beginUpload(repo.dir) : undefined;
      try {
        const commit = () => {
          const number = version === null ? "" : ` v${version}`;
          const words = `${verb} ${location.client}/${location.design}${remark}${number}`;
          return repo.commit([repoPath], upload ? words + uploadMark(upload) : words);
        };
        await commit();
        await repo.push();
        for (;;) {
          const highest = nextVersion ? await highestOfOthers(repo, location) : 0;
          if (!nextVersion || version === null || version > highest) break;
          ({ version, url } = await nextVersion(highest));
          await mergeDnaRecord(join(repo.dir, repoPath), { version, previewUrl: url });
          await commit();
          await repo.push();
        }
        const tree = await cloneGitLine(repo.dir, ["rev-parse", `HEAD:${repoPath}/output`]);
        return { pushed: true, repoPath, version, url, tree, upload };
      } catch (error) {
        // Remove the copy from the clone, because it would look like a design that the team has. The design still
        // exists where it was made.
        await repo.withdraw(repoPath);
        if (upload) await endUpload(upload);
        throw error;
      }
    });
  } catch (error) {
    return { pushed: false, repoPath, ...failureOf(error) };
  }
}

/**
 * Describes an error for a result. If the user has to allow a folder first, throws the error again, because otherwise
 * the page couldn't ask.
 */
export function failureOf(error: unknown): Required<Pick<DnaPushResult, "reason" | "code">> {
  if (error instanceof FolderNotTrustedError) throw error;
  const reason = errorMessage(error) || "push failed";
  const isNamed = error instanceof DnaGitError && error.code !== "git-failed";
  return { reason, code: isNamed ? error.code : classifyDnaGitError(reason) };
}

/**
 * Returns the highest version of the client's other designs. Only a higher number is free, because another machine may
 * have pushed the same one, and clients may still have lower ones open.
 */
export async function highestOfOthers(
  { dir }: DesignRepo,
  { client, design }: DesignLocation,
): Promise<number> {
  const folder = join(dir, "clients", client);
  const others = (await readdir(folder).catch(() => [])).filter((name) => name !== design);
  let highest = 0;
  for (const name of others) {
    const record = parseJson(await readFile(join(folder, name, "dna.json"), "utf8").catch(() => ""));
    if (isObject(record) && typeof record.version === "number") highest = Math.max(highest, record.version);
  }
  return highest;
}
