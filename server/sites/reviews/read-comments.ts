import { z } from "zod";
import { type ReviewComment, reviewCommentSchema } from "../../../common/reviews/comment.js";
import { withoutTeamMark } from "../../../common/reviews/team-mark.js";
import { unreadableAnswer } from "../../store/cloud/cloud-error.js";

/** What came from the team cloud, as people and agents may read it. Rows without an id stay: the inbox shows them. */
export function readComments(answer: unknown): ReviewComment[] {
  const rows = z.array(z.unknown()).safeParse(answer);
  if (!rows.success) throw unreadableAnswer();
  return rows.data.flatMap((row) => {
    const comment = reviewCommentSchema.safeParse(row).data;
    return comment ? withOwnName(comment) : [];
  });
}

/** A client can't put "(team)" behind their name, on no screen. */
function withOwnName(comment: ReviewComment): ReviewComment {
  const { author_kind: kind, author_name: name } = comment;
  return kind === "team" ? comment : { ...comment, author_name: withoutTeamMark(name) };
}
