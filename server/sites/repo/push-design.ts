import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { type DesignPlace, designPlaceOf, repoPathOf } from "../../../common/designs/repo-path.js";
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
import { beginUpload, endUpload, uploadMark } from "./uploads-under-way.js";

export interface PushOptions {
  /** Gives a number above this one when a colleague was faster with it, and the address that goes with it. */
  nextVersion?(highest: number): Promise<{ version: number; url: string }>;
  /** The pages go to their address afterwards. Until `endUpload`, the push can be taken back. */
  isUploadNext?: boolean;
  /** Looks at the newest state of the repository before anything in it is replaced. Throws to stop the push. */
  check?(dir: string): Promise<void>;
}

export interface PushedDesign extends DnaPushResult, Partial<Pick<DnaPushInput, "version" | "url">> {
  /** The pages as they were pushed, among the objects of the clone. */
  tree?: string;
  /** The upload that the push was for. */
  upload?: string;
}

/** What the card has built on this machine; null where there is nothing but the page that every worktree begins with. */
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

/** Copies a design into the shared repository. Only a refusal of folder trust is thrown. */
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

/** Commits a folder as a design, with the version behind the words. */
export async function pushFolder(
  input: DnaPushInput,
  source: string,
  verb: string,
  remark = "",
  { nextVersion, check, isUploadNext = false }: PushOptions = {},
): Promise<PushedDesign> {
  const place = designPlaceOf(input.clientSlug, input.title, input.cardId);
  const repoPath = repoPathOf(place);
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
          const words = `${verb} ${place.client}/${place.design}${remark}${number}`;
          return repo.commit([repoPath], upload ? words + uploadMark(upload) : words);
        };
        await commit();
        await repo.push();
        for (;;) {
          const highest = nextVersion ? await highestOfOthers(repo, place) : 0;
          if (!nextVersion || version === null || version > highest) break;
          ({ version, url } = await nextVersion(highest));
          await mergeDnaRecord(join(repo.dir, repoPath), { version, previewUrl: url });
          await commit();
          await repo.push();
        }
        const tree = await cloneGitLine(repo.dir, ["rev-parse", `HEAD:${repoPath}/output`]);
        return { pushed: true, repoPath, version, url, tree, upload };
      } catch (error) {
        // The design lies where it was made. Here its copy would be taken for something that the team has.
        await repo.withdraw(repoPath);
        if (upload) await endUpload(upload);
        throw error;
      }
    });
  } catch (error) {
    return { pushed: false, repoPath, ...failureOf(error) };
  }
}

/** How a failure is told in a result. Refusals of folder trust are thrown on, or the user would never be asked. */
export function failureOf(error: unknown): Required<Pick<DnaPushResult, "reason" | "code">> {
  if (error instanceof FolderNotTrustedError) throw error;
  const reason = errorMessage(error) || "push failed";
  const isNamed = error instanceof DnaGitError && error.code !== "git-failed";
  return { reason, code: isNamed ? error.code : classifyDnaGitError(reason) };
}

/**
 * The highest number that another design of the client has. Whoever pushes second sees it, and gives way. Lower ones
 * count as taken as well: a record names its newest version alone, and clients may have the older ones open.
 */
export async function highestOfOthers({ dir }: DesignRepo, { client, design }: DesignPlace): Promise<number> {
  const folder = join(dir, "clients", client);
  const others = (await readdir(folder).catch(() => [])).filter((name) => name !== design);
  let highest = 0;
  for (const name of others) {
    const record = parseJson(await readFile(join(folder, name, "dna.json"), "utf8").catch(() => ""));
    if (isObject(record) && typeof record.version === "number") highest = Math.max(highest, record.version);
  }
  return highest;
}
