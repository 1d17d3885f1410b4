import { copyFile, mkdir, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { designLocationOf, repoPathOf } from "../../../common/designs/repo-path.js";
import { withoutMark } from "../../../common/designs/slugs.js";
import type { DnaSyncCode } from "../../../common/designs/sync-failure.js";
import { resolvesInside } from "../../agents/git/inside.js";
import { entryExists } from "../../lib/file-there.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { listDesignRepoFiles, repoRootRefusal } from "../publish/design-files.js";
import { withTempFolder } from "./clone-git.js";
import { findDesignDnaFile } from "./dna-files.js";
import { mergeDnaRecord } from "./dna-record.js";
import { stashEditsBelow } from "./stash-edits.js";

/** A design that is being pushed to the shared repository. */
export interface DnaPushInput {
  cardId: string;
  clientSlug: string;
  title: string;
  version: number | null;
  /** The address of the published version. */
  url: string | null;
  /** The folder to copy. Null for the output in the card's own worktree. */
  outputDir: string | null;
}

export interface DesignCopy {
  repoPath: string;
  copied: boolean;
  reason?: string;
  code?: DnaSyncCode;
}

export function repoPathOfInput({ clientSlug, title, cardId }: DnaPushInput): string {
  return repoPathOf(designLocationOf(clientSlug, title, cardId));
}

/**
 * Replaces a design in the clone with the files of a folder. The old design stays in place until the copy is complete.
 */
export async function copyDesignIntoRepo(
  repo: string,
  input: DnaPushInput,
  source: string | null,
): Promise<DesignCopy> {
  const repoPath = repoPathOfInput(input);
  if (!source) return { repoPath, copied: false, reason: "no output to copy" };
  const refusal = await repoRootRefusal(source);
  if (refusal) return { repoPath, copied: false, reason: refusal, code: "repo-root" };

  const target = join(repo, repoPath);
  if (!(await resolvesInside(repo, target)))
    return { repoPath, copied: false, reason: `${repoPath} leads out of the repository` };
  await mkdir(target, { recursive: true });
  await withTempFolder(repo, async (workshop) => {
    const output = join(workshop, "output");
    await mkdir(output);
    await copyFiles(source, output, await listDesignRepoFiles(source));
    // Stash what the studio has written into the design without a commit, because the copy replaces it.
    await stashEditsBelow(repo, `${repoPath}/output`);
    if (await entryExists(join(target, "output")))
      await rename(join(target, "output"), join(workshop, "old"));
    await rename(output, join(target, "output"));
  });
  const dnaFile = await findDesignDnaFile(source);
  if (dnaFile) await copyFresh(dnaFile, join(target, "design-dna.yml"));
  const { client, design } = designLocationOf(input.clientSlug, input.title, input.cardId);
  await mergeDnaRecord(target, {
    client,
    title: withoutMark(input.title),
    design,
    version: input.version,
    previewUrl: input.url,
    sourceCardId: input.cardId,
    updatedAt: new Date().toISOString(),
  });
  return { repoPath, copied: true };
}

async function copyFiles(from: string, to: string, files: readonly string[]): Promise<void> {
  for (const folder of new Set(files.map((file) => dirname(file))))
    await mkdir(join(to, folder), { recursive: true });
  await mapInParallel(files, FILES_AT_ONCE, (file) => copyFile(join(from, file), join(to, file)));
}

/** Copies a file. If the target is a symlink, replaces it instead of following it. */
async function copyFresh(from: string, to: string): Promise<void> {
  await rm(to, { force: true });
  await copyFile(from, to);
}
