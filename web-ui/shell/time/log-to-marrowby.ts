import { formatMinutes } from "../../../common/time/clock.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, type RpcOutputs, server } from "../../kit/rpc.js";
import { isServerRefusal } from "../../kit/rpc-links.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { refreshCards } from "../cards/card-lists.js";
import { type MarrowbyProject, rememberMarrowbyProject } from "../marrowby-projects.js";
import { pageCache } from "../page-cache.js";
import { rememberTags } from "./last-tags.js";
import { orLoggedAlready } from "./logged-already.js";

export type MarrowbyEntry = RpcInputs["marrowby"]["logTimeEntry"] & { slug: string; cardId: string };

export interface AroundEntry {
  projectKey: string;
  /** The project with its name, to offer it first next time. */
  project: MarrowbyProject | null;
  /** The ticket, if it isn't stored on the card yet. */
  newTicket: { key: string; title: string | undefined } | null;
  /** Null if no comment should be posted. */
  comment: { text: string; commentedAt: string | null; onPosted: () => void } | null;
  /** The ticket of an earlier attempt that got no answer. */
  triedOn: string | null;
}

export type TimeRefusal = Extract<RpcOutputs["marrowby"]["logTimeEntry"], { ok: false }>;

/**
 * Logs the time, then stores a new ticket on the card and posts the comment, even if the form has been closed. Returns
 * the refusal if the time couldn't be logged, otherwise null.
 */
export async function logToMarrowby(entry: MarrowbyEntry, around: AroundEntry): Promise<TimeRefusal | null> {
  const { slug, cardId, durationSeconds, tagIds } = entry;
  const answer = await server.marrowby.logTimeEntry
    .mutate(entry, longCall)
    .catch(orLoggedAlready(slug, cardId))
    .catch((error: unknown): TimeRefusal => ({ ok: false, kind: "failed", message: errorSentence(error) }));
  if (answer && !answer.ok) return answer;
  void pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
  rememberTags(around.projectKey, tagIds);
  if (around.project) rememberMarrowbyProject(slug, around.project);
  if (around.newTicket) {
    await saveTicket(slug, cardId, around.newTicket).catch((error: unknown) => {
      const what = "Time was logged, but the card could not save the Marrowby ticket";
      showToast(`${what}: ${errorSentence(error)}`, "error");
    });
  }
  const { triedOn } = around;
  if (answer?.replayed && triedOn && triedOn !== entry.issueKey) {
    const text = `Marrowby already had this session's entry, on ${triedOn}. Move it to ${entry.issueKey} in Marrowby.`;
    showToast(text, "warn", { sticky: true });
  } else if (answer) reportOutcome(answer, durationSeconds);
  if (around.comment) {
    const { text, commentedAt, onPosted } = around.comment;
    if (await postComment({ ...entry, commentedAt }, text)) onPosted();
  }
  return null;
}

export async function saveTicket(
  slug: string,
  cardId: string,
  { key, title }: { key: string; title: string | undefined },
): Promise<void> {
  const updates = { marrowbyIssueKey: key, ...(title && { marrowbyIssueTitle: title }) };
  await server.board.updateCard.mutate({ slug, cardId, updates });
  void refreshCards();
}

function reportOutcome(
  { replayed, loggedSeconds }: { replayed: boolean; loggedSeconds: number },
  sentSeconds: number,
): void {
  if (replayed && loggedSeconds !== sentSeconds) {
    const kept = formatMinutes(Math.round(loggedSeconds / 60));
    const text = `Marrowby already had this session's entry (${kept}). The new time was not logged; change it in Marrowby.`;
    showToast(text, "warn", { sticky: true });
  } else showToast(replayed ? "This time was already in Marrowby" : "Time logged to Marrowby", "success");
}

/** `commentedAt` is when a comment was last posted from the card, as far as the user knows. */
type AboutComment = Pick<MarrowbyEntry, "issueKey" | "slug" | "cardId"> & { commentedAt: string | null };

/**
 * Posts a comment on a ticket. If that fails, shows a notice and returns false. "alone" means that no time was logged
 * together with the comment.
 */
export async function postComment(
  { issueKey, slug, cardId, commentedAt }: AboutComment,
  body: string,
  moment: "with time" | "alone" = "with time",
): Promise<boolean> {
  const before = moment === "alone" ? "" : "Time was logged. ";
  const key = `ticket comment ${cardId}`;
  const report = (text: string) => showToast(before + text, "error", { sticky: true, key });
  const mayBeThere = (message: string) =>
    report(`The comment may not be on the ticket: ${message} Check the ticket before you post it again.`);
  try {
    const input = { issueKey, body, slug, cardId, commentedAt };
    const answer = await server.marrowby.addIssueComment.mutate(input, longCall);
    if (answer.ok) {
      withdrawToast(key);
      if (moment === "alone") showToast(`Comment posted on ${issueKey}`, "success");
      void pageCache.session.list.invalidate();
      void pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
      return true;
    }
    if (answer.kind === "unreachable") mayBeThere(answer.message);
    else report(`The comment was not posted: ${answer.message}`);
  } catch (error) {
    if (isServerRefusal(error)) report(`The comment was not posted: ${errorSentence(error)}`);
    else mayBeThere(errorSentence(error));
  }
  return false;
}
