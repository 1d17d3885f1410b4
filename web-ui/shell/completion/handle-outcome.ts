import { describeMerge } from "../../../common/merged-work.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast, type ToastAction, takeBackToast } from "../../kit/toast-store.js";
import { aboutCard } from "../cards/about-card.js";
import type { ApproveInput, ApproveResult, PushResult } from "../cards/types.js";
import { pageCache } from "../page-cache.js";
import { pushNoticeText } from "../session-actions.js";
import { completionName, whileCompleting } from "./completing.js";
import { type CompletionOutcome, completionOutcome, type FollowUp } from "./outcome.js";
import { tellWhatStarts } from "./tell-what-starts.js";

/** See `completionClient`. */
export interface CompletionClient {
  approve: (input: ApproveInput) => Promise<ApproveResult>;
  retryPush: (input: { slug: string; branch: string }) => Promise<PushResult>;
}

/**
 * Tells what a completion left open, in a notice that stays and offers what can be done about it. It belongs to no
 * screen. False when there is nothing to tell.
 */
export function handleCompletionOutcome(
  result: ApproveResult,
  /** What was sent: a follow-up adds to it. */
  input: ApproveInput,
  client: CompletionClient,
  /** After each follow-up, however it ended. */
  onSettled: () => unknown = () => {},
): boolean {
  const outcome = completionOutcome(result);
  if (!outcome) return false;
  const { slug, taskId } = input;
  const run = async (followUp: FollowUp) => {
    if (followUp.kind === "retryPush") await sendUp(input, followUp.branch, client);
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
  const unsent = push && completionOutcome({ ok: true, push });
  if (!unsent) {
    show(outcome, result.ok ? undefined : completionName(taskId));
    return true;
  }
  // What was left out stays true when the branch is sent up later, and has a notice of its own.
  const lasting = completionOutcome({ ...rest, ok: true });
  if (lasting) show(lasting);
  show(unsent, pushName(slug, push.branch));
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
      void tellWhatStarts(input, isTold ? "" : `Card completed. ${describeMergeOf(result, input)}`.trim());
  } catch (error) {
    showCompletionFailure(error, input);
  }
}

async function sendUp(
  { slug, taskId }: ApproveInput,
  branch: string,
  client: CompletionClient,
): Promise<void> {
  const key = pushName(slug, branch);
  const options = { sticky: true, key, ...aboutCard(slug, taskId) };
  takeBackToast(key);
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

/** The key of what is told when a project's branch could not be sent up. */
export const pushName = (slug: string, branch: string) => `push ${slug} ${branch}`;

/** Also takes back that the branch could not be sent up after an earlier card. */
export function showPushNotice(result: ApproveResult, { slug, taskId }: ApproveInput): void {
  const push = result.ok ? result.push : null;
  if (push?.state === "pushed" || push?.state === "upToDate") takeBackToast(pushName(slug, push.branch));
  const text = pushNoticeText(result);
  // It says the same after each card, and several would cover the buttons of the next ones.
  const key = push && `pushed ${slug} ${push.branch}`;
  if (text && key) showToast(text, "info", { key, ...aboutCard(slug, taskId) });
}

/** Says where a card's work went, when the completion left nothing else to be said, and which cards that starts. */
export function showMergeNotice(result: ApproveResult, input: ApproveInput): void {
  if (result.ok) void tellWhatStarts(input, completionOutcome(result) ? "" : describeMergeOf(result, input));
}

function describeMergeOf(
  { merged = [], push }: Extract<ApproveResult, { ok: true }>,
  { slug }: ApproveInput,
): string {
  // The bar has read it. Nobody pushed since, so the branch is ahead of its remote one by now.
  const here = pageCache.project.gitStatus.getData({ slug });
  const hasRemote =
    typeof here?.isSentUp === "boolean" && merged.some(({ branch }) => branch === here.branch);
  return describeMerge(merged, { isUnpushed: !push && hasRemote });
}

export function showCompletionFailure(error: unknown, { slug, taskId }: ApproveInput): void {
  const options = { sticky: true, key: completionName(taskId), ...aboutCard(slug, taskId) };
  showToast(`Failed to complete card: ${errorSentence(error)}`, "error", options);
}
