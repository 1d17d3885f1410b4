/*
 * Checks the input of the config procedures with zod and passes it on. Settings and links go to
 * the functions in procedures.js together with the context, because these read or change the live
 * configuration. The template procedures go straight to the template store and need no context.
 */
import { z } from "zod";
import { cardDefaultsSchema } from "../../../../common/records/project.js";
import { beganSchema } from "../../../lib/edits/began.js";
import { getPkgVersion } from "../../../lib/program.js";
import { listBuiltinTemplates } from "../../../store/templates/builtin-templates.js";
import {
  addTemplate,
  deleteStoredTemplate,
  readTemplates,
  updateStoredTemplate,
} from "../../../store/templates/template-store.js";
import { procedure, router } from "../../procedures.js";
import { getConfig, openLink, resetBrowserDevtools, setConfig } from "./procedures.js";

/**
 * Base for both saving and updating. skills has no default here: saveTemplate adds one, while in
 * an update a field that wasn't sent has to stay absent, so that the stored value is kept.
 */
const template = z.object({
  name: z.string(),
  prompt: z.string(),
  group: z.string().nullable().optional(),
  skills: z.array(z.string()),
  options: cardDefaultsSchema.optional(),
});
const templateId = z.object({ id: z.string() });

export const configRouter = router({
  version: procedure.query(() => ({ version: getPkgVersion() })),
  get: procedure.query(({ ctx }) => getConfig(ctx)),
  set: procedure
    .input(z.object({ key: z.string(), value: z.unknown().optional(), began: z.unknown().optional() }))
    .mutation(({ ctx, input }) => setConfig(ctx, input)),
  getTemplates: procedure.query(() => readTemplates()),
  getBuiltinTemplates: procedure.query(() => listBuiltinTemplates()),
  saveTemplate: procedure
    .input(template.extend({ skills: template.shape.skills.default([]) }))
    .mutation(({ input }) => addTemplate(input)),
  updateTemplate: procedure
    .input(template.partial().extend({ ...templateId.shape, began: beganSchema }))
    .mutation(({ input: { id, began, ...changes } }) => updateStoredTemplate(id, changes, began)),
  deleteTemplate: procedure.input(templateId).mutation(async ({ input }) => {
    // The result isn't looked at, so an id that doesn't exist is answered with ok as well.
    await deleteStoredTemplate(input.id);
    return { ok: true };
  }),
  openLink: procedure.input(z.object({ url: z.string() })).mutation(({ ctx, input }) => openLink(ctx, input)),
  resetChromeDevtoolsMcp: procedure
    .input(z.object({ dryRun: z.boolean().optional() }).optional())
    .mutation(({ input }) => resetBrowserDevtools(input)),
});
