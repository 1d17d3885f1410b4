import { z } from "zod";
import { procedure, router } from "../procedures.js";
import type * as records from "./records.js";
import { getMyTeamworkIdentity } from "./teamwork-client.js";
import { getTaskAssignees, isConfigured, notConfigured } from "./teamwork-procedures.js";

const id = z.number();
const ids = z.array(id).optional();
const amount = z.number().min(0);
const text = z.string();
const project = z.object({ projectId: id });

export const teamworkRouter = router({
  isConfigured: procedure.query(() => isConfigured()),
  getMe: procedure.query(() => getMyTeamworkIdentity()),
  getTaskAssignees: procedure.input(z.object({ taskId: id })).query(() => getTaskAssignees()),

  searchTickets: procedure
    .input(z.object({ query: text }))
    .query((): Promise<records.TeamworkTicket[]> => notConfigured()),
  getTicketDetail: procedure
    .input(z.object({ ticketId: id }))
    .query((): Promise<records.TeamworkTicketDetail> => notConfigured()),
  listProjects: procedure.query((): Promise<records.TeamworkProject[]> => notConfigured()),
  listTasklists: procedure.input(project).query((): Promise<records.TeamworkTasklist[]> => notConfigured()),
  listTasksInTasklist: procedure
    .input(z.object({ tasklistId: id }))
    .query((): Promise<records.TeamworkTask[]> => notConfigured()),
  ensureInboxTasklist: procedure
    .input(project)
    .mutation((): Promise<records.TeamworkTasklist & { created: boolean }> => notConfigured()),
  listProjectStages: procedure.input(project).query((): Promise<records.TeamworkStage[]> => notConfigured()),
  listProjectUsers: procedure.input(project).query((): Promise<records.TeamworkMember[]> => notConfigured()),
  listUsers: procedure.query((): Promise<records.TeamworkMember[]> => notConfigured()),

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
    .mutation((): Promise<{ id: number; url: string }> => notConfigured()),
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
        slug: text.optional(),
        cardId: text.optional(),
      }),
    )
    .mutation((): Promise<{ ok: true; timeEntryId: number | null }> => notConfigured()),
  postTaskComment: procedure
    .input(z.object({ ticketId: id, body: text.min(1), notify: z.boolean().default(true) }))
    .mutation((): Promise<{ ok: true }> => notConfigured()),
});
