/*
 * Offers the folder trust functions as procedures, with input checked by zod before it reaches
 * them.
 */
import { z } from "zod";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { StoreContext } from "../context.js";
import { listFolderApprovals, removeFolderApproval } from "./folder-trust.js";
import { allowFolder, folderStatus } from "./trust-procedures.js";

const { router, procedure } = createProcedureKit<StoreContext>();
/**
 * Refuses an empty path, which Node's `resolve` would turn into the working directory.
 */
const folder = z.string().min(1);

/**
 * `allow` accepts an empty fingerprint, which a scan of a missing folder has.
 */
export const trustRouter = router({
  status: procedure.input(z.object({ folder })).query(({ input }) => folderStatus(input)),
  allow: procedure
    .input(z.object({ folder, fingerprint: z.string() }))
    .mutation(({ input }) => allowFolder(input)),
  list: procedure.query(() => listFolderApprovals()),
  remove: procedure
    .input(z.object({ key: z.string().min(1) }))
    .mutation(async ({ input }) => ({ removed: await removeFolderApproval(input.key) })),
});
