import { z } from "zod";
import {
  dopplerRefSchema,
  sshEntrySchema,
  testAccountSchema,
  wordpressSiteSchema,
} from "../../../agents/session/secrets/index.js";
import { beganSchema } from "../../../lib/edits/began.js";
import { procedure, router } from "../../procedures.js";
import * as secrets from "./secrets-procedures.js";

const project = z.object({ slug: z.string() });
const rowsOf = <Row extends z.ZodType>(row: Row) => ({
  entries: z.array(row),
  began: z.array(row).optional(),
});

export const secretsRouter = router({
  get: procedure.input(project).query(({ ctx, input }) => secrets.getSecrets(ctx, input)),
  updateSsh: procedure
    .input(project.extend(rowsOf(sshEntrySchema)))
    .mutation(({ ctx, input }) => secrets.updateSsh(ctx, input)),
  updateWordpressSites: procedure
    .input(project.extend({ sites: z.array(wordpressSiteSchema) }))
    .mutation(({ ctx, input }) => secrets.updateWordpressSites(ctx, input)),
  updateTestAccounts: procedure
    .input(project.extend(rowsOf(testAccountSchema.partial({ password: true }))))
    .mutation(({ ctx, input }) => secrets.updateTestAccounts(ctx, input)),
  testSsh: procedure
    .input(project.extend({ alias: z.string().min(1) }))
    .mutation(({ ctx, input }) => secrets.testSsh(ctx, input)),
  updateDoppler: procedure
    .input(project.extend({ ...dopplerRefSchema.shape, began: beganSchema }))
    .mutation(({ ctx, input }) => secrets.updateDoppler(ctx, input)),
  removeDoppler: procedure.input(project).mutation(({ ctx, input }) => secrets.removeDoppler(ctx, input)),
  testDoppler: procedure.input(project).mutation(({ ctx, input }) => secrets.testDopplerLink(ctx, input)),
});
