/*
 * Checks the input of the outreach procedures and passes it on. Creating a batch is the one
 * mutation; the others compute their result from the input alone.
 */
import { z } from "zod";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { correctionBriefs, createBatch, planOutreach } from "./outreach-procedures.js";
import { publishPlan } from "./publish-plan.js";

/**
 * A missing answer becomes an empty string instead of a validation error, so the plan can list it
 * as an open question.
 */
const answer = z.string().default("");
const answers = z.object({
  prospects: answer,
  sender: answer,
  mailbox: answer,
  credibilityHook: answer,
  previewHost: answer,
  disclaimer: answer,
});
/**
 * Unlike the answers, the project and the column must be given, as no card can be placed without
 * them.
 */
const name = z.string().min(1);
/**
 * An omitted list counts as empty: no failures for a build, or no changed sites for a publish
 * plan.
 */
const lines = z.array(z.string()).default([]);

export const outreachRouter = router({
  plan: procedure.input(answers).query(({ input }) => planOutreach(input)),
  createBatch: procedure
    .input(answers.extend({ slug: name.pipe(projectSlug), columnId: name, baseRef: z.string().optional() }))
    .mutation(({ ctx, input }) => createBatch(ctx, input)),
  correctionBriefs: procedure
    .input(
      z.object({
        builds: z.array(
          z.object({
            slug: z.string(),
            host: z.string(),
            cardId: z.string().optional(),
            mobileFailures: lines,
            emailFailures: lines,
            other: lines,
          }),
        ),
      }),
    )
    .query(({ input }) => correctionBriefs(input)),
  publishPlan: procedure
    .input(z.object({ slugs: z.array(z.string()), changed: lines }))
    .query(({ input }) => publishPlan(input)),
});
