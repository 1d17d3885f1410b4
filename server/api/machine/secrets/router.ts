/*
 * Offers a project's secrets to the client: reading them, updating each kind, and testing the SSH
 * and Doppler links. Each procedure starts from `onProject`, adds a schema where it needs more
 * than the slug, and hands the checked input to its function in the secrets module.
 */
import { z } from "zod";
import {
  dopplerRefSchema,
  sshEntrySchema,
  testAccountSchema,
  wordpressSiteSchema,
} from "../../../agents/session/secrets/index.js";
import { beganSchema } from "../../../lib/edits/began.js";
import { projectSlug } from "../../../store/projects/project-slug.js";
import { requireProject } from "../../../store/projects/require-project.js";
import { procedure, router } from "../../procedures.js";
import * as secrets from "./secrets-procedures.js";

/**
 * Refuses an unknown project before the procedure's own function reads or writes secrets.
 */
const onProject = procedure.input(z.object({ slug: projectSlug })).use(async ({ ctx, input, next }) => {
  await requireProject(ctx, input.slug);
  return next();
});
const rowsOf = <Row extends z.ZodType>(row: Row) => ({
  entries: z.array(row),
  began: z.array(row).optional(),
});

/**
 * A test account may come without its password, because `get` doesn't send passwords to the form;
 * updateTestAccounts fills in the stored one.
 */
export const secretsRouter = router({
  get: onProject.query(({ input }) => secrets.getSecrets(input)),
  updateSsh: onProject
    .input(z.object(rowsOf(sshEntrySchema)))
    .mutation(({ input }) => secrets.updateSsh(input)),
  updateWordpressSites: onProject
    .input(z.object({ sites: z.array(wordpressSiteSchema) }))
    .mutation(({ input }) => secrets.updateWordpressSites(input)),
  updateTestAccounts: onProject
    .input(z.object(rowsOf(testAccountSchema.partial({ password: true }))))
    .mutation(({ input }) => secrets.updateTestAccounts(input)),
  testSsh: onProject
    .input(z.object({ alias: z.string().min(1) }))
    .mutation(({ input }) => secrets.testSsh(input)),
  updateDoppler: onProject
    .input(z.object({ ...dopplerRefSchema.shape, began: beganSchema }))
    .mutation(({ input }) => secrets.updateDoppler(input)),
  removeDoppler: onProject.mutation(({ input }) => secrets.removeDoppler(input)),
  testDoppler: onProject.mutation(({ input }) => secrets.testDopplerLink(input)),
});
