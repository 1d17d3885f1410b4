/*
 * Checks the input of the Gmail procedures and hands it to the functions that do the work, which
 * can therefore rely on the limits set here.
 */
import { z } from "zod";
import { isPlainName } from "../../../common/plain-name.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { downloadAttachments } from "./download-attachments.js";
import * as gmail from "./gmail-procedures.js";

/**
 * Refuses only the empty string. A string of spaces passes, because nothing is trimmed.
 */
const name = z.string().min(1);
/** Must be a plain name, because it becomes the name of a folder. */
const folderName = name.refine(isPlainName, "That is not a folder name.");

/**
 * Without any fields, `fetchUnread` asks for up to 10 mails from all senders. `labelImported`
 * needs at least one thread id. The `slug` has to pass the folder check before `projectSlug` sees
 * it.
 */
export const gmailRouter = router({
  fetchUnread: procedure
    .input(
      z.object({ sender: z.string().default(""), maxResults: z.number().int().min(1).max(50).default(10) }),
    )
    .mutation(({ ctx, input }) => gmail.fetchUnread(ctx, input)),
  fetchThreadBody: procedure
    .input(z.object({ messageId: name }))
    .mutation(({ input }) => gmail.fetchThreadBody(input)),
  labelImported: procedure
    .input(z.object({ threadIds: z.array(name).min(1) }))
    .mutation(({ input }) => gmail.labelImported(input)),
  downloadAttachments: procedure
    .input(
      z.object({
        slug: folderName.pipe(projectSlug),
        threadId: folderName,
        gmailUrl: z.url(),
        expected: z
          .array(z.object({ filename: z.string().optional(), mimeType: z.string().optional() }))
          .default([]),
      }),
    )
    .mutation(({ input }) => downloadAttachments(input)),
});
