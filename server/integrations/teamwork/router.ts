/*
 * Exposes the Teamwork integration to callers as procedures. Where a procedure takes input, a zod
 * schema checks it first, and the parsed value goes to a function that does the work. Only
 * `logTime` also passes on the context, through which it reaches the boards, the Focus store and
 * the time log. The schemas check single fields, not how they combine: that time needs a task or a
 * project, for example, is checked later, by `postTeamworkTimelog`.
 */
import { z } from "zod";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import * as connection from "./connection.js";
import { estimateHumanTime } from "./estimate-human-time.js";
import { logTime } from "./log-by-hand.js";
import { getMyTeamworkIdentity } from "./teamwork-client.js";
import * as teamwork from "./teamwork-procedures.js";

const id = z.number();
/**
 * For `tagIds`, a missing list and an empty one have the same effect: the time entry is sent
 * without tags.
 */
const ids = z.array(id).optional();
/**
 * Zero passes, so 0 hours and 45 minutes is valid. Fractions pass too: 1.5 hours and 0 minutes is
 * later looked up as 90 minutes.
 */
const amount = z.number().min(0);
const text = z.string();
const inProject = z.object({ projectId: id });

/**
 * Zod drops keys that a schema doesn't name, so a new field of `TimeByHand` reaches `logTime` only
 * once it is added here too. If `focusTime` comes together with `slug` and `cardId`, the hours are
 * taken from the Focus session, and the card is still linked to the task.
 */
export const teamworkRouter = router({
  isConfigured: procedure.query(() => connection.isConfigured()),
  getTaskAssignees: procedure
    .input(z.object({ taskId: id }))
    .query(({ input }) => teamwork.getTaskAssignees(input)),
  getMe: procedure.query(() => getMyTeamworkIdentity()),
  configure: procedure
    .input(z.object({ siteUrl: text, apiKey: text }))
    .mutation(({ input }) => connection.configure(input)),
  disconnect: procedure.mutation(() => connection.disconnect()),

  searchTickets: procedure
    .input(z.object({ query: text }))
    .query(({ input }) => teamwork.searchTickets(input)),
  getTicketDetail: procedure
    .input(z.object({ ticketId: id }))
    .query(({ input }) => teamwork.getTicketDetail(input)),
  listProjects: procedure.query(() => teamwork.listProjects()),
  listTasklists: procedure.input(inProject).query(({ input }) => teamwork.listTasklists(input)),
  listTasksInTasklist: procedure
    .input(z.object({ tasklistId: id }))
    .query(({ input }) => teamwork.listTasksInTasklist(input)),
  ensureInboxTasklist: procedure
    .input(inProject)
    .mutation(({ input }) => teamwork.ensureInboxTasklist(input)),
  listProjectStages: procedure.input(inProject).query(({ input }) => teamwork.listProjectStages(input)),
  listProjectUsers: procedure.input(inProject).query(({ input }) => teamwork.listProjectUsers(input)),
  listUsers: procedure.query(() => teamwork.listUsers()),

  createTask: procedure
    .input(
      z.object({
        tasklistId: id,
        title: text.min(1),
        description: text.optional(),
        assigneeUserIds: ids,
        dueDate: text.optional(),
        workflowId: id.optional(),
        stageId: id.optional(),
      }),
    )
    .mutation(({ input }) => teamwork.createTask(input)),
  logTime: procedure
    .input(
      z.object({
        ticketId: id.optional(),
        projectId: id.optional(),
        hours: amount,
        minutes: amount,
        description: text,
        date: text,
        startTime: text.optional(),
        isBillable: z.boolean().default(true),
        tagIds: ids,
        markTaskComplete: z.boolean().default(false),
        slug: projectSlug.optional(),
        cardId: text.optional(),
        loggedAt: text.nullable().optional(),
        focusTime: z.object({ sessionId: text, entryIds: z.array(text), ms: amount }).optional(),
        newTask: z.object({ title: text.min(1), description: text, tasklistId: id.optional() }).optional(),
      }),
    )
    .mutation(({ ctx, input }) => logTime(ctx, input)),
  postTaskComment: procedure
    .input(z.object({ ticketId: id, body: text.min(1), notify: z.boolean().default(true) }))
    .mutation(({ input }) => teamwork.postTaskComment(input)),
  estimateHumanTime: procedure
    .input(z.object({ title: text, prompt: text, claudeMinutes: amount }))
    .mutation(({ input }) => estimateHumanTime(input)),
});
