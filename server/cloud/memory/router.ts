import { z } from "zod";
import type { AgentsContext } from "../../agents/context.js";
import { beganSchema } from "../../lib/edits/began.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import * as memory from "./memory-procedures.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const id = z.string().min(1);
const onEntry = procedure.input(z.object({ id }));
const onProject = procedure.input(z.object({ slug: projectSlug }));
const count = z.number().int().positive().optional();

export const memoryRouter = router({
  pending: procedure.query(({ ctx }) => memory.pendingMemories(ctx)),
  approve: onEntry.mutation(({ ctx, input }) => memory.decideMemory(ctx, input, "approve")),
  reject: onEntry.mutation(({ ctx, input }) => memory.decideMemory(ctx, input, "reject")),
  edit: procedure
    .input(
      z
        .object({
          id,
          title: z.string().optional(),
          body: z.string().optional(),
          brain: z.string().nullish(),
          began: beganSchema,
        })
        .refine(({ title, body }) => title !== undefined || body !== undefined, "title or body is required"),
    )
    .mutation(({ ctx, input }) => memory.editMemory(ctx, input)),
  archive: onEntry.mutation(({ ctx, input }) => memory.archiveMemory(ctx, input)),
  move: onEntry.input(z.object({ to: id })).mutation(({ ctx, input }) => memory.moveMemory(ctx, input)),
  list: onProject
    .input(
      z.object({ type: z.string().optional(), limit: count, offset: z.number().int().min(0).optional() }),
    )
    .query(({ ctx, input }) => memory.listMemories(ctx, input)),
  search: onProject
    .input(z.object({ query: z.string(), limit: count }))
    .query(({ ctx, input }) => memory.searchMemories(ctx, input)),
  related: onProject
    .input(z.object({ id: z.string(), hops: count }))
    .query(({ ctx, input }) => memory.relatedMemories(ctx, input)),
  backlog: onProject.query(({ ctx, input }) => memory.memoryBacklog(ctx, input)),
  pin: onProject.input(z.object({ id })).mutation(({ ctx, input }) => memory.pinMemory(ctx, input, true)),
  unpin: onProject.input(z.object({ id })).mutation(({ ctx, input }) => memory.pinMemory(ctx, input, false)),
  requeueStuck: onProject.mutation(({ ctx, input }) => memory.requeueStuckMemories(ctx, input)),
});
