/*
 * Gives sessions the Lab part of their prompt and puts Lab boards where an agent works. The
 * modules that do this are imported inside each call, so creating the services neither loads them
 * nor fetches the store. Callers pass a folder, a repository or a prompt, and the blueprints come
 * from `getStore`.
 */
import { BLUEPRINTS_SUBDIR } from "../../common/lab/files.js";
import type { LabServices } from "../agents/context.js";
import { errorMessage, logWarning } from "../lib/log.js";
import type { BlueprintStore } from "./store/blueprint-store.js";

/**
 * Creates the functions that sessions need from the Labs. They never throw, because an agent can work without a Lab.
 */
export function createLabServices(getStore: () => Promise<BlueprintStore>): LabServices {
  return {
    async labBlock(folder, repository) {
      try {
        const [{ findLabFiles, findLabsForWorktree, labsForFiles }, { labPromptBlock }] = await Promise.all([
          import("./agents/find-labs.js"),
          import("./agents/lab-texts.js"),
        ]);
        const files = repository === undefined ? await findLabFiles(folder) : null;
        // `files` is null if a repository was given, and then the search goes by worktree below.
        // Only an empty list ends here, before the store is fetched.
        if (files?.length === 0) return "";
        const blueprints = await (await getStore()).list();
        if (files) return labPromptBlock(await labsForFiles(files, blueprints, folder));
        const labs = await findLabsForWorktree(blueprints, repository ?? folder, folder);
        const { skippedFilesBelow } = await import("../agents/worktrees/exclude.js");
        return labPromptBlock(
          labs,
          labs.length > 0 ? await skippedFilesBelow(folder, BLUEPRINTS_SUBDIR) : [],
        );
      } catch (error) {
        logWarning("labs", `Lab block not built for ${folder}: ${errorMessage(error)}`);
        return "";
      }
    },
    async writeLabBoards({ repoPath }, folder, prompt) {
      const { copyLabsIntoWorktree } = await import("./agents/copy-labs.js");
      await copyLabsIntoWorktree(getStore, repoPath, folder, prompt);
    },
    async writeNamedLabs({ repoPath }, prompt) {
      // A prompt that doesn't contain the blueprints folder's path can't name a Lab file, so this
      // returns before loading the copying code.
      if (!prompt.includes(BLUEPRINTS_SUBDIR)) return;
      const { writeNamedLabs } = await import("./agents/copy-labs.js");
      await writeNamedLabs(getStore, repoPath, prompt);
    },
  };
}
