import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { withDesignRepo } from "./design-repo.js";
import { DnaGitError } from "./dna-git-error.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

export const dnaGitRouter = router({
  /** Clones the shared design repository, or brings this machine's copy up to date. */
  sync: procedure.mutation(async () => {
    try {
      return { ok: true as const, repoDir: await withDesignRepo(async ({ dir }) => dir) };
    } catch (error) {
      if (!(error instanceof DnaGitError)) throw error;
      return { ok: false as const, code: error.code, message: error.message };
    }
  }),
});
