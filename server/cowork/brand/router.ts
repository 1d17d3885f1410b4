/*
 * Defines the procedures through which the app reads and edits brands. Input passes its schema
 * first, then a short handler hands it to the functions for client brands, the organization's
 * brand or design briefs. Handlers that always need the cloud get their access from
 * `requireCloud`, while the organization URL and the write-back status are answered without it.
 */
import { z } from "zod";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { beganSchema } from "../../lib/edits/began.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { lastWriteBack } from "../../store/brand/write-back.js";
import { resolveQuellanSettings } from "../../store/cloud/quellan-settings.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CoworkContext } from "../context.js";
import { getBrandProfile, listClientBrands, saveClientBrand } from "./client-brands.js";
import { enhanceDesignBrief } from "./design-brief.js";
import { readOrgBrand } from "./org-brand.js";

const { router, procedure } = createProcedureKit<CoworkContext>();

const text = z.string();
/**
 * Refuses an empty string but doesn't trim, so a single space passes.
 */
const words = text.min(1);

/**
 * `enhanceDesignBrief` gets the whole context instead of cloud access, because it needs the cloud
 * only when a client is named. Its `clientSlug` may therefore be empty, while `get` and `upsert`
 * refuse an empty one.
 */
export const brandRouter = router({
  org: procedure.query(({ ctx }) => readOrgBrand(requireCloud(ctx))),
  quellanOrganizationUrl: procedure.query(
    ({ ctx }) => `${withoutTrailingSlashes(resolveQuellanSettings(ctx.config).baseUrl)}/organization`,
  ),
  writeBackStatus: procedure.query(() => lastWriteBack()),

  list: procedure.query(({ ctx }) => listClientBrands(requireCloud(ctx))),
  get: procedure
    .input(z.object({ clientSlug: words }))
    .query(({ ctx, input }) => getBrandProfile(requireCloud(ctx), input.clientSlug)),
  upsert: procedure
    .input(
      z.object({
        clientSlug: words,
        name: text.optional(),
        description: text.optional(),
        vision: text.optional(),
        competitors: z.array(text).optional(),
        future: text.optional(),
        tone: text.optional(),
        targetAudience: text.optional(),
        began: beganSchema,
      }),
    )
    .mutation(({ ctx, input }) => saveClientBrand(requireCloud(ctx), input)),

  enhanceDesignBrief: procedure
    .input(
      z.object({
        buildType: z.enum(["website", "landing", "presentation", "styleguide", "email"]),
        domain: text.optional(),
        brandDescription: words,
        brandVision: words,
        future: text.optional(),
        competitors: z.array(text).optional(),
        clientSlug: text.optional(),
      }),
    )
    .mutation(({ ctx, input }) => enhanceDesignBrief(ctx, input)),
});
