/*
 * Defines the procedures through which a client manages the Marrowby connection, a board's project
 * link, tickets, time entries, comments and card notices. Where a procedure takes input, a zod
 * schema parses it first, and the handler gets the parsed result. The handlers hold little logic:
 * they call the connection or ticket functions, or run a single client method through withMarrowby
 * with a text that says what failed.
 */
import { z } from "zod";
import { MAX_TIME_DESCRIPTION } from "../../../common/field-limits.js";
import { MAX_TICKET_COMMENT_CHARACTERS, TICKET_KEY_PATTERN } from "../../../common/tickets.js";
import { beganSchema } from "../../lib/edits/began.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import * as connection from "./connection.js";
import { newTicketFailure } from "./marrowby-error.js";
import { COLUMN_ID_PATTERN, MAX_STATUS_CHARACTERS } from "./status-map.js";
import * as tickets from "./ticket-procedures.js";

/**
 * An empty string passes too. As a card id, addIssueComment treats it like a missing one: it posts
 * the comment without recording it on a card.
 */
const text = z.string().optional();
const slug = projectSlug;
/**
 * Checks project keys as well as the ticket key of a comment, so the pattern has to accept both.
 */
const key = z.string().max(60).regex(TICKET_KEY_PATTERN);
const project = z.object({ projectKey: key });
/**
 * Trimming comes before the length check, so " Done " becomes "Done" and a blank name is refused.
 * Null is a valid choice: it leaves the ticket as it is.
 */
const status = z.string().trim().min(1).max(MAX_STATUS_CHARACTERS).nullable();
/**
 * Column ids and statuses follow the same limits as parseStatusMap, which gives up the whole map
 * for one invalid column. Leaving out `newCard` or `paused` means the default status, while null
 * means no change.
 */
const statusMap = z.strictObject({
  columns: z.record(z.string().regex(COLUMN_ID_PATTERN), status),
  newCard: status.optional(),
  paused: status.optional(),
});

/**
 * In setProjectLink, null clears a field and a missing field stays as it is; `began` makes the
 * handler merge status edits with the team's current map. A time entry lasts from 60 to 57,600
 * seconds, which is one minute to 16 hours, and needs at least one tag.
 */
export const marrowbyRouter = router({
  status: procedure.query(() => connection.status()),
  connect: procedure
    .input(z.object({ baseUrl: z.string(), apiToken: z.string().min(1) }))
    .mutation(({ ctx, input }) => connection.connect(ctx, input)),
  verify: procedure.mutation(() => connection.verify()),
  disconnect: procedure.mutation(({ ctx }) => connection.disconnect(ctx)),

  projectsForRepo: procedure
    .input(z.object({ slug }))
    .query(({ ctx, input }) => tickets.projectsForRepo(ctx, input)),
  projectLink: procedure.input(z.object({ slug })).query(({ ctx, input }) => tickets.projectLink(ctx, input)),
  setProjectLink: procedure
    .input(
      z.object({
        slug,
        enabled: z.boolean().optional(),
        projectKey: key.nullish(),
        projectName: z.string().max(200).nullish(),
        statusMap: statusMap.nullish(),
        began: beganSchema,
      }),
    )
    .mutation(({ ctx, input }) => tickets.setProjectLink(ctx, input)),
  searchProjects: procedure
    .input(z.object({ q: z.string().max(100).optional() }))
    .query(({ input }) =>
      connection.withMarrowby("Marrowby could not list projects", (client) => client.listProjects(input.q)),
    ),
  projectStatuses: procedure
    .input(project)
    .query(({ input }) =>
      connection.withMarrowby("Marrowby could not list the project's statuses", (client) =>
        client.listProjectStatuses(input.projectKey),
      ),
    ),
  createIssue: procedure
    .input(project.extend({ summary: z.string().trim().min(1).max(255) }))
    .mutation(({ input }) =>
      connection.withMarrowby("Marrowby could not create the ticket", (client) =>
        client.createIssue(input.projectKey, input).catch((error: unknown) => {
          // The new error carries just the text. If the request may have arrived, that text tells
          // the user to look in Marrowby first, since another attempt could create a second
          // ticket.
          throw new Error(newTicketFailure(error));
        }),
      ),
    ),
  issues: procedure
    .input(project.extend({ q: text }))
    .query(({ input }) =>
      connection.withMarrowby("Marrowby could not list tickets", (client) =>
        client.searchIssues(input.projectKey, { q: input.q, statusCategory: "open" }),
      ),
    ),
  tags: procedure.query(() =>
    connection.withMarrowby("Marrowby could not list tags", (client) => client.listTags()),
  ),

  logTimeEntry: procedure
    .input(
      z.object({
        issueKey: z.string().min(1),
        startedAt: z.string(),
        endedAt: z.string(),
        durationSeconds: z.number().int().min(60).max(57_600),
        description: z.string().min(1).max(MAX_TIME_DESCRIPTION),
        tagIds: z.array(z.number().int().positive()).min(1),
        allowOverlap: z.boolean().default(false),
        entryId: z.string().min(1).max(100),
        slug: projectSlug.optional(),
        cardId: text,
        loggedAt: z.string().nullable().optional(),
        sessionId: text,
      }),
    )
    .mutation(({ ctx, input }) => tickets.logTimeEntry(ctx, input)),
  addIssueComment: procedure
    .input(
      z.object({
        issueKey: key,
        body: z.string().trim().min(1).max(MAX_TICKET_COMMENT_CHARACTERS),
        slug: projectSlug.optional(),
        cardId: text,
        commentedAt: z.string().nullable().optional(),
      }),
    )
    .mutation(({ ctx, input }) => tickets.addIssueComment(ctx, input)),
  ticketSyncNotices: procedure
    .input(z.object({ slug }))
    .query(({ ctx, input }) => tickets.ticketSyncNotices(ctx, input)),
  dismissTicketSyncNotice: procedure
    .input(z.object({ slug, cardId: z.string().min(1) }))
    .mutation(({ input }) => tickets.dismissTicketSyncNotice(input)),
});
