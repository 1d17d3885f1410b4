import { z } from "zod";
import { procedure, router } from "../procedures.js";
import { attachImagesToCard, listLabels, unreadCount } from "./inbox-procedures.js";

export const inboxRouter = router({
  unreadCount: procedure.query(({ ctx }) => unreadCount(ctx)),
  listLabels: procedure.query(({ ctx }) => listLabels(ctx)),
  attachImagesToCard: procedure
    .input(z.object({ slug: z.string(), cardId: z.string() }))
    .mutation(({ ctx, input }) => attachImagesToCard(ctx, input)),
});
