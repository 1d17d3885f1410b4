import { z } from "zod";
import { type ReviewComment, reviewCommentSchema } from "../../../common/reviews/comment.js";
import { withoutTeamMark } from "../../../common/reviews/team-mark.js";
import { unreadableAnswer } from "../../store/cloud/cloud-error.js";

/**
 * Returns the comments in an answer of the team cloud. Removes invisible characters, and "(team)" from the names of
 * clients. Keeps rows without an id, because the inbox shows them.
 */
export function readComments(answer: unknown): ReviewComment[] {
  const rows = z.array(z.unknown()).safeParse(answer);
  if (!rows.success) throw unreadableAnswer();
  return rows.data.flatMap((row) => {
    const comment = reviewCommentSchema.safeParse(row).data;
    return comment ? withOwnName(comment) : [];
  });
}

/** Removes "(team)" from the names of clients, so that none of them can pose as the team. */
function withOwnName(comment: ReviewComment): ReviewComment {
  const { author_kind: kind, author_name: name } = comment;
  return kind === "team" ? comment : { ...comment, author_name: withoutTeamMark(name) };
}
