import { z } from "zod";
import { outsideLine, outsideText } from "../outside/words.js";

const text = z.string().transform(outsideText);
const line = z.string().transform(outsideLine);
const number = z.number().optional().catch(undefined);

const fileSchema = z.object({ id: z.string().min(1), name: line, bytes: z.number().catch(0) });

/**
 * A comment by a client or a team member on a published design or a live site. Fields are named as in the team cloud.
 * Clients write most of it, so invisible characters are removed, and invalid values count as missing.
 */
export const reviewCommentSchema = z.object({
  /** Empty if the comment has no valid id. It can then only be read. */
  id: z.string().catch(""),
  /** Null for the first comment of a thread. */
  thread_root_id: z
    .string()
    .nullable()
    .catch(null)
    .transform((id) => id || null),
  project_slug: z.string().catch(""),
  client_slug: z.string().catch(""),
  /** The card that created the design. For a live site, see `liveSiteIdOf`. */
  design_card_id: z.string().catch(""),
  version: z.number().int().catch(0),
  status: z.enum(["active", "resolved"]).catch("resolved"),
  author_kind: z.enum(["client", "team"]).catch("client"),
  author_name: line.catch(""),
  author_email: line.optional().catch(undefined),
  body: text.catch(""),
  page_url: line.optional().catch(undefined),
  loc_selector: line.optional().catch(undefined),
  loc_element_text: line.optional().catch(undefined),
  /** Fractions of the page's width and height. */
  loc_x: number,
  loc_y: number,
  viewport_w: number,
  viewport_h: number,
  created_at: z.string().catch(""),
  /** Only set in lists of requests. */
  reply_count: number,
  files: z
    .array(z.unknown())
    .transform((files) => files.flatMap((file) => fileSchema.safeParse(file).data ?? []))
    .optional()
    .catch(undefined),
});
export type ReviewComment = z.infer<typeof reviewCommentSchema>;
export type ReviewCommentFile = NonNullable<ReviewComment["files"]>[number];
