import type { SessionRecord } from "../../../common/records/session.js";
import { isCommentWaiting } from "../../../common/tickets.js";
import {
  type CardTimes,
  changeCardTimes,
  commentedAt,
  readCardTimes,
} from "../../store/sessions/card-times.js";
import { hasNotice, removeNotice, writeNotice } from "../tickets/notices.js";
import type { DoneCard } from "./log-done-card.js";

type Session = Readonly<SessionRecord> | null;

export function hasWaitingComment(times: CardTimes, session: Session): boolean {
  return isCommentWaiting(session?.ticketCommentDraft, commentedAt(times, session));
}

/**
 * Tells the user about a comment that an agent wrote, because it isn't posted before the user has read it. Reports each
 * draft once, although the server's regular checks call this every few seconds.
 */
export async function reportWaitingComment(
  { slug, card: { id, marrowbyIssueKey: issueKey } }: DoneCard,
  session: Session,
): Promise<void> {
  const times = await readCardTimes(slug, id);
  const readAs = session?.ticketCommentDraft?.updatedAt;
  if (!issueKey || readAs === undefined || times.comment?.readAs === readAs) return;
  if (!hasWaitingComment(times, session)) return;
  const message = `A comment for ${issueKey} waits. Review it in Log time.`;
  await writeNotice(slug, id, "comment", { issueKey, message, at: new Date().toISOString() });
  await noteComment(slug, id, { readAs });
}

/** Notes that the user has seen the draft, whether they posted it or not. */
export async function commentWasRead(slug: string, cardId: string, session: Session): Promise<void> {
  const readAs = session?.ticketCommentDraft?.updatedAt;
  if (readAs !== undefined) await noteComment(slug, cardId, { readAs });
  if (await hasNotice(slug, cardId, "comment")) await removeNotice(slug, cardId, ["comment"]);
}

export async function noteComment(
  slug: string,
  cardId: string,
  comment: NonNullable<CardTimes["comment"]>,
): Promise<void> {
  await changeCardTimes(slug, cardId, (times) => ({ ...times, comment: { ...times.comment, ...comment } }));
}
