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
import { copyDesignIntoRepo, type DnaPushInput, repoPathOfInput } from "./copy-design.js";
import { type DesignRepo, withDesignRepo } from "./design-repo.js";
import { DnaGitError } from "./dna-git-error.js";
import { mergeDnaRecord } from "./dna-record.js";

export interface PushOptions {
  /** The folder below `output` in which the card's agent builds. */
  outputSlug?: string | null;
  /** Gives another number when a colleague was faster with this one, and the address that goes with it. */
  nextVersion?(): Promise<{ version: number; url: string }>;
  /** Looks at the newest state of the repository before anything in it is replaced. Throws to stop the push. */
  check?(dir: string): Promise<void>;
}

export type PushedDesign = DnaPushResult & Partial<Pick<DnaPushInput, "version" | "url">>;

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
export async function pushDesignToDnaRepo(
  input: DnaPushInput,
  { outputSlug, ...options }: PushOptions = {},
): Promise<PushedDesign> {
  const source = await localOutputOf(input, outputSlug);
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
  { nextVersion, check }: Omit<PushOptions, "outputSlug"> = {},
): Promise<PushedDesign> {
  const place = designPlaceOf(input.clientSlug, input.title, input.cardId);
  const repoPath = repoPathOf(place);
  try {
    return await withDesignRepo(async (repo) => {
      await check?.(repo.dir);
      let { version, url } = input;
      const { copied, reason, code = "no-output" } = await copyDesignIntoRepo(repo.dir, input, source);
      if (!copied) return { pushed: false, repoPath, reason, code };
      try {
        const commit = () => {
          const number = version === null ? "" : ` v${version}`;
          return repo.commit([repoPath], `${verb} ${place.client}/${place.design}${remark}${number}`);
        };
        await commit();
        await repo.push();
        while (nextVersion && version !== null && (await isVersionTaken(repo, place, version))) {
          ({ version, url } = await nextVersion());
          await mergeDnaRecord(join(repo.dir, repoPath), { version, previewUrl: url });
          await commit();
          await repo.push();
        }
      } catch (error) {
        // The design lies where it was made. Here its copy would be taken for something that the team has.
        await repo.withdraw(repoPath);
        throw error;
      }
      return { pushed: true, repoPath, version, url };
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

/** Whoever pushes second sees the other's design, and gives way. */
export async function isVersionTaken(
  { dir }: DesignRepo,
  { client, design }: DesignPlace,
  version: number,
): Promise<boolean> {
  const folder = join(dir, "clients", client);
  for (const other of await readdir(folder).catch(() => [])) {
    if (other === design) continue;
    const record = parseJson(await readFile(join(folder, other, "dna.json"), "utf8").catch(() => ""));
    if (isObject(record) && record.version === version) return true;
  }
  return false;
}
