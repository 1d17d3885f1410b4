import type { Blocked } from "../../../common/completion/results.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { fetchPushedWorkStatus, findPushedWork, type PushedWorkStatus } from "../merging/pushed-work.js";
import type { SessionContext } from "../session/card-session.js";
import type { ApproveOptions } from "./approve-options.js";
import { type CardRepository, type CardWork, withWorktree } from "./card-work.js";
import { returnToReview } from "./hand-back.js";
import { setCompletionStep } from "./progress.js";

/** What happened to a card's pushed work, by repository. */
export type PushedWorkStatuses = ReadonlyMap<CardRepository["repo"], PushedWorkStatus>;

/** Must not be longer, because the user waits for the completion in the meantime. */
const STATUS_TIMEOUT_MS = 20_000;

/**
 * Checks what happened to a card's pushed work, for example in a pull request. Work that was merged there must not be
 * merged again. Blocks the completion while a pull request is open, unless the project pushes completed work. Returns
 * at once if nothing was pushed.
 */
export async function checkPushedWork(
  { cardId, project, sessions }: SessionContext,
  work: CardWork,
  { skipBaseSync, dirtyBase }: Pick<ApproveOptions, "skipBaseSync" | "dirtyBase">,
): Promise<Blocked | PushedWorkStatuses> {
  const pushedStatuses = new Map<CardRepository["repo"], PushedWorkStatus>();
  // Skip the check if the user has already seen the status and decided.
  if (skipBaseSync || dirtyBase === "skip") return pushedStatuses;
  const found = await Promise.all(
    // Check repositories without a worktree as well, because the card's branch may still exist there.
    work.repositories.map(async ({ repo, repoPath, baseRef }) => ({
      repo,
      sent: await findPushedWork(repoPath, work.branch, baseRef).catch(toNothing),
    })),
  );
  const pushedWork = found.flatMap(({ repo, sent }) => (sent ? [{ repo, sent }] : []));
  if (pushedWork.length === 0) return pushedStatuses;
  setCompletionStep(cardId, "Checking the status of the pushed work…");
  await Promise.all(
    pushedWork.map(async ({ repo, sent }) => {
      const pushedStatus = await fetchPushedWorkStatus(sent, STATUS_TIMEOUT_MS).catch(toNothing);
      if (pushedStatus) pushedStatuses.set(repo, pushedStatus);
    }),
  );
  // If the project pushes completed work, don't ask about open pull requests. Pushing the base brings the work to the
  // team, and the host then counts them as merged.
  if (project.pushOnComplete) return pushedStatuses;
  const there = (await withWorktree(work)).map(({ repo }) => repo);
  const waiting = pushedWork.filter(
    ({ repo }) => there.includes(repo) && pushedStatuses.get(repo)?.openRequest,
  );
  const requests = [...new Set(waiting.map(({ repo }) => pushedStatuses.get(repo)?.openRequest))];
  const [open] = waiting;
  if (!open) return pushedStatuses;
  await returnToReview(sessions, cardId, "The card's pull request is still open.");
  const are = requests.length === 1 ? "pull request of this card is" : "pull requests of this card are";
  const message = `The ${are} still open: ${requests.join(", ")}.`;
  return { ok: false, blocked: "requestOpen", message, base: open.sent.base.name };
}

/**
 * Treats an error as if nothing had been pushed, so that the completion continues. Only throws if the user has to allow
 * the folder first.
 */
function toNothing(error: unknown): null {
  if (error instanceof FolderNotTrustedError) throw error;
  return null;
}
