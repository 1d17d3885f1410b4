import { z } from "zod";
import { getPkgVersion } from "../../../lib/program.js";
import { procedure, router } from "../../procedures.js";
import { getConfig, openLink, resetBrowserDevtools, setConfig } from "./procedures.js";

export const configRouter = router({
  version: procedure.query(() => ({ version: getPkgVersion() })),
  get: procedure.query(({ ctx }) => getConfig(ctx)),
  set: procedure
    .input(z.object({ key: z.string(), value: z.unknown().optional() }))
    .mutation(({ ctx, input }) => setConfig(ctx, input)),
  openLink: procedure.input(z.object({ url: z.string() })).mutation(({ ctx, input }) => openLink(ctx, input)),
  resetChromeDevtoolsMcp: procedure
    .input(z.object({ dryRun: z.boolean().optional() }).optional())
    .mutation(({ input }) => resetBrowserDevtools(input)),
});
