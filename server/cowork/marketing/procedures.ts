import { z } from "zod";
import {
  marketingIntakeSchema,
  presentationChoicesSchema,
  presentationSchema,
  proposalDraftSchema,
} from "../../../common/cowork/plans/schemas.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import type { CoworkContext } from "../context.js";
import { buildPresentation, presentationHtml, restorePresentation } from "./deck/build-presentation.js";
import { planPdf } from "./deck/plan-pdf.js";
import { generateCreativeKit } from "./media/creative-kit.js";
import { generatePlanImages } from "./media/plan-images.js";
import { generatePresentationAsset } from "./media/scene.js";
import { runMarketingPlan } from "./plan/run-plan.js";
import { buildPortal } from "./portal/build-portal.js";
import { setCreativeRadio, setPlanButton, setPortalLanding } from "./portal/portal-values.js";
import { getProposalDraft, professionalizeProposal, saveProposalDraft } from "./proposal/drafts.js";
import { publishPlan, publishPortal } from "./publish.js";

const { procedure } = createProcedureKit<CoworkContext>();

const filled = z.string().min(1);
const item = z.object({ itemId: filled });
const built = item.extend({ choices: presentationChoicesSchema });
const page = item.extend({ html: filled });
const brief = z.string().trim().min(3);

/** The Cowork procedures for marketing plans and for everything that clients see of them. */
export const planProcedures = {
  runMarketingPlan: procedure
    .input(marketingIntakeSchema)
    .mutation(({ ctx, input }) => runMarketingPlan(ctx, input)),
  generatePlanImages: procedure.input(item).mutation(({ ctx, input }) => generatePlanImages(ctx, input)),
  generatePresentationAsset: procedure
    .input(item.extend({ slot: z.enum(["hero", "close"]), prompt: brief, model: z.string().optional() }))
    .mutation(({ ctx, input }) => generatePresentationAsset(ctx, input)),
  generateCreativeKit: procedure
    .input(item.extend({ brief, formats: z.array(z.string()).optional() }))
    .mutation(({ ctx, input }) => generateCreativeKit(ctx, input)),

  buildPresentation: procedure.input(built).mutation(({ ctx, input }) => buildPresentation(ctx, input)),
  restorePresentation: procedure
    .input(item.extend({ presentation: presentationSchema }))
    .mutation(({ ctx, input }) => restorePresentation(ctx, input)),
  presentationHtml: procedure.input(item).query(({ ctx, input }) => presentationHtml(ctx, input)),
  planPdf: procedure.input(z.object({ html: filled })).mutation(({ ctx, input }) => planPdf(ctx, input)),
  publishPlan: procedure.input(page).mutation(({ ctx, input }) => publishPlan(ctx, input)),

  buildPortal: procedure.input(built).mutation(({ ctx, input }) => buildPortal(ctx, input)),
  publishPortal: procedure
    .input(page.extend({ formerClient: z.string().optional(), hasNewAddress: z.boolean().optional() }))
    .mutation(({ ctx, input }) => publishPortal(ctx, input)),
  setPortalLanding: procedure
    .input(item.extend({ landingUrl: z.string() }))
    .mutation(({ ctx, input }) => setPortalLanding(ctx, input)),
  setPlanButton: procedure
    .input(item.extend({ buttonUrl: z.string() }))
    .mutation(({ ctx, input }) => setPlanButton(ctx, input)),
  setCreativeRadio: procedure
    .input(item.extend({ script: z.string() }))
    .mutation(({ ctx, input }) => setCreativeRadio(ctx, input)),

  saveProposalDraft: procedure
    .input(
      z.object({
        itemId: z.string().optional(),
        intakeKey: z.string().max(100).optional(),
        title: z.string().optional(),
        content: proposalDraftSchema,
        began: proposalDraftSchema.optional(),
      }),
    )
    .mutation(({ ctx, input }) => saveProposalDraft(ctx, input)),
  getProposalDraft: procedure.input(item).query(({ ctx, input }) => getProposalDraft(ctx, input)),
  professionalizeProposal: procedure
    .input(item)
    .mutation(({ ctx, input }) => professionalizeProposal(ctx, input)),
};
