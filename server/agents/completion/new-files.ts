import type { Blocked } from "../../../common/completion/results.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { includeUntrackedWork } from "../git/untracked-work.js";
import { contentOf } from "../git/worktree-content.js";
import type { SessionPlace } from "../session/card-session.js";
import type { ApproveOptions } from "./approve-options.js";
import { type CardRepository, type CardWork, isDesignWork, shownPath, withWorktree } from "./card-work.js";
import { returnToReview } from "./hand-back.js";
import { firstLine, newFilesText, unsavedDesignText } from "./sentences.js";

/**
 * New files that nobody committed may be work or litter: that is for a person to say. Gives the files that stay
 * behind.
 */
export async function settleNewFiles(
  { sessions, cardId }: SessionPlace,
  work: CardWork,
  choice: ApproveOptions["untracked"],
): Promise<Blocked | string[]> {
  const found = await Promise.all(
    (await withWorktree(work)).map(async (repository) => ({
      repository,
      files: (await contentOf(repository.worktree, { isQuick: true })).newFiles,
    })),
  );
  const files = found.flatMap(({ repository, files }) => files.map((file) => shownPath(repository, file)));
  if (files.length === 0 || choice === "leave") return files;
  if (choice === "include") {
    try {
      await include(found);
    } catch (error) {
      if (error instanceof FolderNotTrustedError) throw error;
      await returnToReview(sessions, cardId, "The new files could not be added.");
      throw new RpcError("CONFLICT", `Could not add the new files: ${firstLine(errorMessage(error))}`);
    }
    return [];
  }
  await returnToReview(sessions, cardId, "New files were never committed.");
  const { workspace } = work;
  const question = { ok: false, blocked: "untrackedFiles", files, workspace } as const;
  if (isDesignWork(work)) return { ...question, isDesign: true, message: unsavedDesignText(files) };
  return { ...question, message: newFilesText(files, workspace) };
}

async function include(found: readonly { repository: CardRepository; files: string[] }[]): Promise<void> {
  for (const { repository, files } of found) await includeUntrackedWork(repository.worktree, files);
}
