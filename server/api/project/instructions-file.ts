import { readFile } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import {
  type EnhancedFile,
  enhanceClaudeMd as rewriteClaudeMd,
} from "../../agents/agent/enhance-claude-md.js";
import { realPathOf } from "../../agents/git/refs.js";
import { findFolderTrouble } from "../../agents/session/card-session.js";
import { replaceForeignFile } from "../../lib/atomic-write.js";
import { changedElsewhere } from "../../lib/edits/merge-edits.js";
import { mergeTyped } from "../../lib/edits/merge-texts.js";
import { isMissing } from "../../lib/file-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { isInside } from "../../lib/paths-inside.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { ServerContext } from "../context.js";

type Context = Pick<ServerContext, "registry">;

const NAME = "CLAUDE.md";
/** The mode that an editor would use, because others work with the repository, too. */
const NEW_FILE_MODE = 0o644;

/** `content` is only null if there is no file. Throws if the file can't be read. */
export async function readClaudeMd(
  ctx: Context,
  { slug }: { slug: string },
): Promise<{ content: string | null; path: string }> {
  const { repoPath } = await requireProject(ctx, slug);
  const path = join(repoPath, NAME);
  if (!repoPath) return { content: null, path };
  try {
    return { content: await readFile(path, "utf8"), path };
  } catch (error) {
    if (isMissing(error)) return { content: null, path };
    throw error;
  }
}

const writes = new KeyedQueue();

/**
 * `began` is the text from which the user started editing. With it, lines that an agent, a pull or a colleague has
 * written since are kept.
 */
export async function writeClaudeMd(
  ctx: Context,
  { slug, content, began }: { slug: string; content: string; began?: string | undefined },
) {
  const { repoPath } = await requireProject(ctx, slug);
  if (!repoPath) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Browse-only projects have no CLAUDE.md, because they have no local repository.",
    );
  }
  const trouble = await findFolderTrouble({ repoPath }, `save ${NAME} again`);
  if (trouble) throw new RpcError("PRECONDITION_FAILED", trouble);
  await writes.run(repoPath, async () => {
    if (began === undefined) return writeInstructionsFile(repoPath, content);
    const incoming = (await readClaudeMd(ctx, { slug })).content ?? "";
    const merged = await mergeTyped({ local: content, base: began, incoming });
    if (merged === null) throw changedElsewhere(["text"]);
    await writeInstructionsFile(repoPath, merged);
  });
  return { ok: true } as const;
}

/**
 * Writes a repository's `CLAUDE.md`. It may be a link to another file in the repository. Throws if it leads out of the
 * repository or to git's own files, because the repository could otherwise choose which file is overwritten.
 */
export async function writeInstructionsFile(repoPath: string, content: string): Promise<void> {
  const [top, target] = await Promise.all([realPathOf(repoPath), realPathOf(join(repoPath, NAME))]);
  if (!isInside(target, top) || relative(top, target).split(sep).includes(".git")) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      `${NAME} in ${repoPath} is a link that leads out of the repository. Nothing was written.`,
    );
  }
  try {
    await replaceForeignFile(target, content, NEW_FILE_MODE);
  } catch (error) {
    throw isMissing(error) ? new RpcError("PRECONDITION_FAILED", `No such folder: ${repoPath}`) : error;
  }
}

/** Returns the improved text for the user to review. Writes nothing. */
export async function enhanceClaudeMd(
  ctx: Context,
  { slug, content }: { slug: string; content: string },
): Promise<EnhancedFile> {
  const { repoPath, name } = await requireProject(ctx, slug);
  if (!repoPath) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Browse-only projects can't enhance CLAUDE.md — no local repo to anchor it to.",
    );
  }
  try {
    return await rewriteClaudeMd({ rawContent: content, projectName: name });
  } catch (error) {
    const reason = error instanceof Error ? error.message : "";
    throw new RpcError("INTERNAL_SERVER_ERROR", reason || "Failed to enhance CLAUDE.md");
  }
}
