import type { Blocked } from "../../../common/completion/results.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { askWhatBecameOf, findSentWork, type SentWorkFate } from "../merging/sent-work.js";
import type { SessionPlace } from "../session/card-session.js";
import type { ApproveOptions } from "./approve-options.js";
import { type CardRepository, type CardWork, withWorktree } from "./card-work.js";
import { returnToReview } from "./hand-back.js";
import { setCompletionStep } from "./progress.js";

/** What became of the work that a card's agent has sent up, by repository. */
export type SentWorkFates = ReadonlyMap<CardRepository["repo"], SentWorkFate>;

/** Whoever completes a card waits for it. */
const LOOK_MS = 20_000;

/**
 * Asks what became of a card's work elsewhere, such as in a pull request: merged there, it must not land here a second
 * time. Only a card whose agent has sent something up waits for that.
 */
export async function lookAtSentWork(
  { cardId, project, sessions }: SessionPlace,
  work: CardWork,
  { skipBaseSync, dirtyBase }: Pick<ApproveOptions, "skipBaseSync" | "dirtyBase">,
): Promise<Blocked | SentWorkFates> {
  const fates = new Map<CardRepository["repo"], SentWorkFate>();
  // Somebody has seen what there is, and decided.
  if (skipBaseSync || dirtyBase === "skip") return fates;
  const found = await Promise.all(
    // Of a repository whose worktree is gone, the branch may still be there.
    work.repositories.map(async ({ repo, repoPath, baseRef }) => ({
      repo,
      sent: await findSentWork(repoPath, work.branch, baseRef).catch(toNothing),
    })),
  );
  const sentUp = found.flatMap(({ repo, sent }) => (sent ? [{ repo, sent }] : []));
  if (sentUp.length === 0) return fates;
  setCompletionStep(cardId, "Looking what became of the work that was sent up…");
  await Promise.all(
    sentUp.map(async ({ repo, sent }) => {
      const fate = await askWhatBecameOf(sent, LOOK_MS).catch(toNothing);
      if (fate) fates.set(repo, fate);
    }),
  );
  // A push brings the work to the team, and the request counts as merged then.
  if (project.pushOnComplete) return fates;
  const there = (await withWorktree(work)).map(({ repo }) => repo);
  const waiting = sentUp.filter(({ repo }) => there.includes(repo) && fates.get(repo)?.openRequest);
  const requests = [...new Set(waiting.map(({ repo }) => fates.get(repo)?.openRequest))];
  const [open] = waiting;
  if (!open) return fates;
  await returnToReview(sessions, cardId, "The card's pull request is still open.");
  const are = requests.length === 1 ? "pull request of this card is" : "pull requests of this card are";
  const message = `The ${are} still open: ${requests.join(", ")}.`;
  return { ok: false, blocked: "requestOpen", message, base: open.sent.base.name };
}

/** What git can't tell is no reason to hold up a completion; only a folder that has to be allowed is. */
function toNothing(error: unknown): null {
  if (error instanceof FolderNotTrustedError) throw error;
  return null;
}
