/*
 * Defines the inbox procedures that clients can call. Each one hands its work to a function of
 * another module, and those that take input check it against a schema first, so these functions
 * get values with the limits and defaults already applied. Most also get the server context, from
 * which they take the config or the registry.
 */
import { z } from "zod";
import { BULK_DRAFT_MAX_THREADS } from "../../../common/mail/bulk-draft.js";
import { effortSchema, isolationSchema } from "../../../common/records/board.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { assignSenderToProject, mappingsOfSender } from "./assign-project.js";
import { bulkDraftStatus, startBulkDraft } from "./bulk/bulk-procedures.js";
import { attachImagesToCard } from "./card-procedures.js";
import { convertThreadToCard } from "./convert-thread.js";
import { knownContacts } from "./known-contacts.js";
import { listInboxThreads } from "./list-threads.js";
import { strangersToProjects } from "./project-clients.js";
import { inferTask, readBody, readThread } from "./read-thread.js";
import { archiveThread, listLabels, markThreadsRead, setThreadLabels } from "./thread-labels.js";
import { unreadCount } from "./unread-count.js";

/**
 * Allows letters, digits, underscores and hyphens, and needs at least one character: "18c_f-2"
 * passes, "a/b" and an empty string don't. Also checks both the keys and the values of `seen` in
 * `markRead`.
 */
const gmailId = z.string().regex(/^[\w-]+$/, "Not a valid Gmail id");
/**
 * The base for procedures about one thread. `extend` returns a new schema, so the fields that one
 * procedure adds don't show up in the others.
 */
const thread = z.object({ threadId: gmailId });
/**
 * May be left out, but null is refused. `cursor` uses `nullish` instead, because a caller may pass
 * null for the first page.
 */
const text = z.string().optional();
const labels = z.array(z.string()).optional();
const flag = z.boolean().optional();

/**
 * Numbers outside a range are refused, not cut to fit: `list` uses 50 if `maxResults` is missing,
 * and fails for 0 or 101. `contacts` can be called without any input, because `prefault` puts in
 * an empty object before parsing, which then gets the limit of 200. `body` and `inferTask` are
 * mutations although they change no mail, so clients run them on request. Leaving out
 * `latestMessageId` in `archive`, or a thread in `seen` for `markRead`, skips the check for newer
 * mail.
 */
export const inboxRouter = router({
  list: procedure
    .input(
      z.object({
        query: text,
        maxResults: z.number().int().min(1).max(100).default(50),
        cursor: z.string().nullish(),
      }),
    )
    .query(({ ctx, input }) => listInboxThreads(ctx, input)),
  unreadCount: procedure.query(({ ctx }) => unreadCount(ctx)),
  listLabels: procedure.query(({ ctx }) => listLabels(ctx)),
  contacts: procedure
    .input(z.object({ limit: z.number().int().min(1).max(500).default(200) }).prefault({}))
    .query(({ ctx, input }) => knownContacts(ctx, input)),

  thread: procedure.input(thread).query(({ ctx, input }) => readThread(ctx, input)),
  body: procedure.input(z.object({ messageId: gmailId })).mutation(({ ctx, input }) => readBody(ctx, input)),
  archive: procedure
    .input(thread.extend({ latestMessageId: gmailId.optional() }))
    .mutation(({ ctx, input }) => archiveThread(ctx, input)),
  setLabels: procedure
    .input(thread.extend({ add: labels, remove: labels }))
    .mutation(({ ctx, input }) => setThreadLabels(ctx, input)),
  markRead: procedure
    .input(z.object({ threadIds: z.array(gmailId).max(100), seen: z.record(gmailId, gmailId).optional() }))
    .mutation(({ ctx, input }) => markThreadsRead(ctx, input)),
  assignProject: procedure
    .input(
      thread.extend({ from: z.string(), slug: projectSlug, kind: z.enum(["email", "domain"]).optional() }),
    )
    .mutation(({ ctx, input }) => assignSenderToProject(ctx, input)),
  senderMappings: procedure
    .input(z.object({ from: z.string() }))
    .query(({ ctx, input }) => mappingsOfSender(ctx, input)),
  strangers: procedure
    .input(z.object({ to: z.string(), projects: z.array(z.string()) }))
    .query(({ ctx, input }) => strangersToProjects(ctx, input)),

  inferTask: procedure
    .input(thread.extend({ subject: text }))
    .mutation(({ ctx, input }) => inferTask(ctx, input)),
  convertToTask: procedure
    .input(
      thread.extend({
        messageId: gmailId.optional(),
        projectSlug,
        from: z.string(),
        subject: z.string(),
        snippet: z.string(),
        receivedAt: text,
        dnaRepoPath: text,
        actionType: z.enum(["task", "reply", "custom"]).optional(),
        actionDescription: text,
        repos: z.array(z.string()).optional(),
        baseRef: text,
        model: text,
        effort: effortSchema.optional(),
        isolation: isolationSchema.optional(),
        autoReview: flag,
        autoCommit: flag,
        dangerouslySkipPermissions: flag,
        skerrow: flag,
      }),
    )
    .mutation(({ ctx, input }) => convertThreadToCard(ctx, input)),
  attachImagesToCard: procedure
    .input(z.object({ slug: projectSlug, cardId: z.string() }))
    .mutation(({ ctx, input }) => attachImagesToCard(ctx, input)),

  bulkDraft: procedure
    .input(
      z.object({
        threadIds: z.array(gmailId).min(1).max(BULK_DRAFT_MAX_THREADS),
        cardMode: z.enum(["create", "create-and-start"]),
        startThreadIds: z.array(gmailId).max(BULK_DRAFT_MAX_THREADS).default([]),
      }),
    )
    .mutation(({ ctx, input }) => startBulkDraft(ctx, input)),
  bulkDraftStatus: procedure
    .input(z.object({ jobId: z.string() }))
    .query(({ input }) => bulkDraftStatus(input)),
});
