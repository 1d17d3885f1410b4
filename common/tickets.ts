/** Keys of projects and tickets that the ticket service accepts. */
export const TICKET_KEY_PATTERN = /^[A-Za-z0-9]+(?:-[A-Za-z0-9]+)*$/;

/** A ticket's key as the service writes it: the project's key and a number. */
const EXACT_TICKET_KEY = /^[A-Z0-9]+(?:-[A-Z0-9]+)*-[1-9]\d*$/;

export const MAX_TICKET_COMMENT_CHARACTERS = 4_000;

/**
 * Whether the comment that an agent wrote for the client still waits to be read. False if a comment was posted since
 * then.
 */
export function isCommentWaiting(
  draft: { text: string; updatedAt: string } | undefined,
  postedAt: string | null,
): boolean {
  return !!draft?.text.trim() && (postedAt === null || draft.updatedAt > postedAt);
}

/** Returns a ticket's key in upper case. Null if the text isn't one. */
export function parseTicketKey(text: string): string | null {
  const key = text.trim().toUpperCase();
  return EXACT_TICKET_KEY.test(key) ? key : null;
}

/** The project that a ticket belongs to: "ABC-DEF" for "ABC-DEF-12". */
export function projectKeyOf(ticketKey: string): string {
  return ticketKey.slice(0, Math.max(0, ticketKey.lastIndexOf("-")));
}
