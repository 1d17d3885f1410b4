import { z } from "zod";
import { procedure, router } from "../procedures.js";
import * as tickets from "./ticket-procedures.js";

const text = z.string().optional();
const slug = z.string();
const key = z
  .string()
  .max(60)
  .regex(/^[A-Za-z0-9]+(?:-[A-Za-z0-9]+)*$/);
const project = z.object({ projectKey: key });

export const marrowbyRouter = router({
  projectLink: procedure.input(z.object({ slug })).query(() => tickets.projectLink()),
  ticketSyncNotices: procedure.input(z.object({ slug })).query(() => tickets.ticketSyncNotices()),
  dismissTicketSyncNotice: procedure
    .input(z.object({ slug, cardId: z.string().min(1) }))
    .mutation(() => tickets.dismissTicketSyncNotice()),

  searchProjects: procedure
    .input(z.object({ q: z.string().max(100).optional() }))
    .query((): Promise<tickets.MarrowbyProject[]> => tickets.notConnected()),
  projectStatuses: procedure.input(project).query((): Promise<{ name: string }[]> => tickets.notConnected()),
  issues: procedure
    .input(project.extend({ q: text }))
    .query((): Promise<tickets.MarrowbyIssue[]> => tickets.notConnected()),
  createIssue: procedure
    .input(project.extend({ summary: z.string().trim().min(1).max(255) }))
    .mutation((): Promise<Pick<tickets.MarrowbyIssue, "key" | "summary">> => tickets.notConnected()),
  tags: procedure.query((): Promise<tickets.MarrowbyTag[]> => tickets.notConnected()),

  logTimeEntry: procedure
    .input(
      z.object({
        issueKey: z.string().min(1),
        startedAt: z.string(),
        endedAt: z.string(),
        durationSeconds: z.number().int().min(60).max(57_600),
        description: z.string().min(1).max(2_000),
        tagIds: z.array(z.number().int().positive()).min(1),
        allowOverlap: z.boolean().default(false),
        entryId: z.string().min(1).max(100),
        slug: text,
        cardId: text,
        sessionId: text,
      }),
    )
    .mutation((): Promise<tickets.LoggedTime | tickets.TicketFailure> => tickets.notConnected()),
  addIssueComment: procedure
    .input(z.object({ issueKey: key, body: z.string().trim().min(1).max(4_000), slug: text, cardId: text }))
    .mutation((): Promise<{ ok: true } | tickets.TicketFailure> => tickets.notConnected()),
});
