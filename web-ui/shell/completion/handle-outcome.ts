import { describeMerge, type MergedWork } from "../../../common/merged-work.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast, type ToastAction, withdrawToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import { resumeCard } from "../cards/resume-card.js";
import type { ApproveInput, ApproveResult, PushResult } from "../cards/types.js";
import { pageCache } from "../page-cache.js";
import { refusalCause } from "../refusal.js";
import { pushNoticeText } from "../session-actions.js";
import { completionName, handedBackName, whileCompleting } from "./completing.js";
import { type CompletionOutcome, completionOutcome, type FollowUp } from "./outcome.js";
import { reportStartedCards } from "./report-started-cards.js";

/** The server's procedures for completing a card. Tests use their own. */
export interface CompletionClient {
  approve: (input: ApproveInput) => Promise<ApproveResult>;
  retryPush: (input: { slug: string; branch: string }) => Promise<PushResult>;
}

/**
 * Shows what a completion left open, in a notice that stays and offers what the user can do about it. The notice is
 * visible on every screen. Returns false if there is nothing to report.
 */
export function handleCompletionOutcome(
  result: ApproveResult,
  /** The request that was sent. Follow-ups add their decision to it. */
  input: ApproveInput,
  client: CompletionClient,
  /** Called after each follow-up, whatever its result. */
  onSettled: () => unknown = () => {},
): boolean {
  const outcome = completionOutcome(result);
  if (!outcome) return false;
  const { slug, taskId } = input;
  const run = async (followUp: FollowUp) => {
    if (followUp.kind === "retryPush") await pushAgain(input, followUp.branch, client);
    else await approveAgain({ ...input, ...followUp.extra }, client, onSettled);
    onSettled();
  };
  const show = ({ text, tone, followUps }: CompletionOutcome, key?: string) => {
    const actions = followUps.map(
      (followUp): ToastAction => ({ label: followUp.label, run: () => void run(followUp) }),
    );
    showToast(text, tone, { sticky: true, key, actions, ...aboutCard(slug, taskId) });
  };
  const { push, ...rest } = result.ok ? result : {};
  const pushProblem = push && completionOutcome({ ok: true, push });
  if (!pushProblem) {
    show(outcome, result.ok ? undefined : completionName(taskId));
    return true;
  }
  // The other results stay true even if the branch is pushed later, so they get a notice of their own.
  const lasting = completionOutcome({ ...rest, ok: true });
  if (lasting) show(lasting);
  show(pushProblem, pushName(slug, push.branch));
  return true;
}

async function approveAgain(
  input: ApproveInput,
  client: CompletionClient,
  onSettled: () => unknown,
): Promise<void> {
  try {
    const { slug, taskId } = input;
    const result = await whileCompleting({ slug, taskId, isFollowUp: true }, () => client.approve(input));
    if (!result) return;
    showPushNotice(result, input);
    const isTold = handleCompletionOutcome(result, input, client, onSettled);
    if (result.ok)
      void reportStartedCards(
        input,
        isTold ? "" : `Card completed. ${describeMergeOf(result, input)}`.trim(),
      );
  } catch (error) {
    showCompletionFailure(error, input);
  }
}

async function pushAgain(
  { slug, taskId }: ApproveInput,
  branch: string,
  client: CompletionClient,
): Promise<void> {
  const key = pushName(slug, branch);
  const options = { sticky: true, key, ...aboutCard(slug, taskId) };
  withdrawToast(key);
  try {
    const { state, error } = await client.retryPush({ slug, branch });
    if (state === "pushed") showToast("Sent up.", "success", aboutCard(slug, taskId));
    else {
      const reason = error ? ` ${error}` : "";
      showToast(`Still could not send '${branch}' up.${reason}`, "error", options);
    }
  } catch (error) {
    showToast(`Could not send '${branch}' up: ${errorSentence(error)}`, "error", options);
  }
}

/** The key of the notice that a project's branch couldn't be pushed. */
export const pushName = (slug: string, branch: string) => `push ${slug} ${branch}`;

/** Says that the branch was pushed. Also removes the notice that it couldn't be pushed after an earlier card. */
export function showPushNotice(result: ApproveResult, { slug, taskId }: ApproveInput): void {
  const push = result.ok ? result.push : null;
  if (push?.state === "pushed" || push?.state === "upToDate") withdrawToast(pushName(slug, push.branch));
  const text = pushNoticeText(result);
  // With this key, the notice replaces the one about the previous card. The text is the same, and several notices would
  // cover the buttons of the next cards.
  const key = push && `pushed ${slug} ${push.branch}`;
  if (text && key) showToast(text, "info", { key, ...aboutCard(slug, taskId) });
}

/**
 * Says where a card's work was merged, if the completion left nothing else to report. Also says which cards start now.
 */
export function showMergeNotice(result: ApproveResult, input: ApproveInput): void {
  if (result.ok)
    void reportStartedCards(input, completionOutcome(result) ? "" : describeMergeOf(result, input));
}

function describeMergeOf(
  { merged = [], push }: Extract<ApproveResult, { ok: true }>,
  { slug }: ApproveInput,
): string {
  const arrived = merged.filter(({ unmoved }) => !unmoved);
  const isPushed = ({ branch, request }: MergedWork) =>
    push?.state === "pushed" && branch === push.branch && !request;
  // The notice about the push names the branch.
  if (arrived.length > 0 && arrived.every(isPushed)) return "";
  // If `isSentUp` is a boolean, the branch exists on a remote. The merge then still has to be pushed, unless the
  // completion has done that. The status is in the cache, because the navigation bar shows it.
  const here = pageCache.project.gitStatus.getData({ slug });
  const hasRemote =
    typeof here?.isSentUp === "boolean" && merged.some(({ branch }) => branch === here.branch);
  return describeMerge(merged, { isUnpushed: !push && hasRemote });
}

/** Explains why a card wasn't completed. If its agent could fix that but has ended, offers to resume it for that. */
export function showCompletionFailure(
  error: unknown,
  { slug, taskId }: ApproveInput,
  failure = "Failed to complete card",
): void {
  const request = refusalCause(error, "AGENT_ENDED")?.request;
  const actions: ToastAction[] =
    typeof request === "string"
      ? [{ label: "Let the agent fix it", run: () => void resumeCard(slug, taskId, request) }]
      : [];
  const key = refusalCause(error, "AGENT_ASKED") ? handedBackName(taskId) : completionName(taskId);
  const options = { sticky: true, key, actions, ...aboutCard(slug, taskId) };
  showToast(`${failure}: ${errorSentence(error)}`, "error", options);
}
