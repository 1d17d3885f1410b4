/*
 * Turns the files edited in one design into a commit in the local clone of the shared repository.
 * The design id yields the repository folder, which prefixes the checked file names and also names
 * the design in the commit message. Expected obstacles come back as `committed: false` with a
 * reason, while bad file names and other failures are thrown as `RpcError`.
 */
import { join } from "node:path";
import { parseStudioId, repoPathOf } from "../../../common/designs/repo-path.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { commitStudioChanges, STUDIO_EDIT } from "../repo/design-repo.js";
import { DnaGitError } from "../repo/dna-git-error.js";
import { dnaRepoDir } from "../repo/repo-designs.js";

export interface PageEdit {
  designId: string;
  /** The CSS selector of the element that was edited. */
  selector: string;
  page?: string;
  /** Paths relative to the design's `output` folder. */
  files: string[];
}

export type CommittedEdit = { committed: boolean; reason?: string };

/** Commits what the studio's editor has written into this machine's clone of the shared repository. */
export async function commitPageEdit({ designId, selector, page, files }: PageEdit): Promise<CommittedEdit> {
  const location = parseStudioId(designId);
  if (!location) return { committed: false, reason: "not a design from the shared DNA clone" };
  // Checked before the clone is looked for, so a bad name throws even on a machine without the
  // clone.
  const paths = files.map((file) => designFilePath(repoPathOf(location), file));
  if (!(await entryExists(join(dnaRepoDir(), ".git")))) {
    return { committed: false, reason: "the DNA clone is not on this machine" };
  }
  // For `about.html` the message ends in ` about.html: h1`, for `index.html` or no page just in `:
  // h1`.
  const where = page && page !== "index.html" ? ` ${page}` : "";
  const message = `${STUDIO_EDIT} ${location.client}/${location.design}${where}: ${selector}`;
  try {
    return { committed: await commitStudioChanges(paths, message) };
  } catch (error) {
    if (error instanceof DnaGitError && error.code === "behind") {
      return { committed: false, reason: error.message };
    }
    if (error instanceof RpcError) throw error;
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  }
}

function designFilePath(repoPath: string, file: string): string {
  const name = file.replaceAll("\\", "/");
  // Backslashes are slashes by now, so `..\x` is refused like `../x`. Whole segments are compared,
  // so `a..b.css` passes.
  if (!name || name.startsWith("/") || name.split("/").includes("..") || name.includes("\0")) {
    throw new RpcError("BAD_REQUEST", `not a design file: ${file}`);
  }
  return `${repoPath}/output/${name}`;
}
