import { z } from "zod";
import { type ReviewComment, reviewCommentSchema } from "../../../common/reviews/comment.js";
import { unreadableAnswer } from "../../store/cloud/cloud-api.js";

/** What came from the team cloud, as people and agents may read it. Rows without an id stay: the inbox shows them. */
export function readComments(answer: unknown): ReviewComment[] {
  const rows = z.array(z.unknown()).safeParse(answer);
  if (!rows.success) throw unreadableAnswer();
  return rows.data.flatMap((row) => reviewCommentSchema.safeParse(row).data ?? []);
}
