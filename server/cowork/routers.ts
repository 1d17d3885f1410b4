import { z } from "zod";
import type { AgentsContext } from "../agents/context.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";
import { listClientBrands } from "./brand/client-brands.js";
import { canTurnIntoSkill, startBuildYourOwn } from "./chips/build-your-own.js";
import { listFeatures } from "./chips/features.js";
import { linkedCardStatus } from "./items/linked-card-status.js";

interface CoworkContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
}

const { router, procedure } = createProcedureKit<CoworkContext>();

const name = z.string().min(1);
const session = z.object({ slug: name, cardId: name });

export const coworkerRouter = router({
  listItems: procedure
    .input(z.object({ includeArchived: z.boolean().default(false) }).optional())
    .query(async ({ ctx, input }) => (await ctx.getCoworkerStore()).list(input)),
  linkedCardStatus: procedure
    .input(z.object({ cards: z.array(z.object({ slug: z.string(), cardId: z.string() })).max(200) }))
    .query(({ ctx, input }) => linkedCardStatus(ctx, input)),
  canTurnIntoSkill: procedure.input(session).query(() => canTurnIntoSkill()),
  startBuildYourOwn: procedure
    .input(z.object({ fromSession: session.optional() }))
    .mutation(() => startBuildYourOwn()),
});

export const capabilitiesRouter = router({
  features: procedure.query(() => listFeatures()),
});

export const brandRouter = router({
  list: procedure.query(() => listClientBrands()),
});
