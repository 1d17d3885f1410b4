/*
 * Shows a pull request with its size and state and, while it is open, the buttons that act on it.
 * Marking ready and merging go through `runOnGitHub`, which prevents a second run, reports the
 * result and reloads the branch's data. Repairs take another path: they send a prompt to the
 * agent's terminal. Whether something is running is looked up by session and label or prompt, not
 * kept in the card, so a card that is mounted again still shows it.
 */
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { ExternalLink } from "../../../kit/external-link.js";
import { longCall, server } from "../../../kit/rpc.js";
import { StatusDot } from "../../../kit/status-dot.js";
import { showToast } from "../../../kit/toast-store.js";
import { askInDialog } from "../../../shell/page-dialogs.js";
import { sendText, useIsSending } from "../../model/send-text.js";
import { refreshBranch, runStepOnce, useIsRunning } from "../git-steps.js";
import { MergePullRequestDialog } from "./merge-pull-request-dialog.js";
import { type PullRequest, type Repair, repairsOf, stateItems } from "./texts.js";

/**
 * These labels are more than text for notices such as "Merge done". With the session they also
 * form the name under which a step runs, so `useIsRunning` and `runOnGitHub` must get the same
 * constant, or the button would not be disabled during the step.
 */
const READY = "Mark ready";
const MERGE = "Merge";

interface PullRequestCardProps {
  sessionId: string;
  pr: PullRequest;
  /** Whether the agent is working in the folder. */
  locked: boolean;
}

/**
 * Buttons appear only in the state "OPEN". In any other state the card just shows the link, the
 * line counts and the state items.
 */
export function PullRequestCard({ sessionId, pr, locked }: PullRequestCardProps) {
  const { number, title, url, additions, deletions } = pr;
  return (
    <section
      aria-label="Pull request"
      className="flex shrink-0 flex-col gap-1.5 border-b border-hairline px-3 py-2"
    >
      <header className="flex items-baseline gap-2">
        <h4 className="min-w-0 flex-1 text-label font-semibold text-muted">Pull request</h4>
        <span title="Lines added and removed" className="font-mono text-label">
          <span className="text-running">+{additions}</span>{" "}
          <span className="text-blocked">-{deletions}</span>
        </span>
      </header>
      <ExternalLink
        href={url}
        title={`${title}\nOpen #${number} on GitHub`}
        className="truncate font-medium text-accent hover:underline"
      >
        #{number} {title}
      </ExternalLink>
      <p className="flex flex-wrap gap-x-3 gap-y-0.5 text-label text-muted">
        {stateItems(pr).map(({ text, tone, pulse }) => (
          <span key={text} className="flex items-center gap-1.5">
            <StatusDot tone={tone} pulse={pulse} />
            <span className={classNames(text.startsWith("conflicts") && "text-warn")}>{text}</span>
          </span>
        ))}
      </p>
      {pr.state === "OPEN" && <PullRequestActions sessionId={sessionId} pr={pr} locked={locked} />}
    </section>
  );
}

/**
 * A draft gets "Mark ready" in place of the merge button, and repairs are offered in both cases.
 * `locked` holds back only the merge, because that can change files the agent is working on.
 */
function PullRequestActions({ sessionId, pr, locked }: PullRequestCardProps) {
  const { number, baseRef, isDraft } = pr;
  const isMarking = useIsRunning(sessionId, READY);
  const isMerging = useIsRunning(sessionId, MERGE);
  const markReady = () =>
    runOnGitHub(sessionId, READY, () => server.focus.git.prReady.mutate({ sessionId, number }, longCall));
  return (
    <div className="flex flex-wrap gap-1.5">
      {isDraft ? (
        <Button type="button" size="sm" disabled={isMarking} onClick={() => void markReady()}>
          Mark ready
        </Button>
      ) : (
        <Button
          type="button"
          size="sm"
          disabled={isMerging}
          obstacle={locked ? "Claude is working; merging would change the folder's files." : null}
          title={`Merge #${number} into ${baseRef}`}
          onClick={() => void merge(sessionId, pr)}
          className="min-w-0 shrink!"
        >
          <span className="truncate">Merge into {baseRef}</span>
        </Button>
      )}
      {repairsOf(pr).map((repair) => (
        <RepairButton key={repair.label} sessionId={sessionId} repair={repair} />
      ))}
    </div>
  );
}

/**
 * The prompt is both the text to send and what `useIsSending` looks up, so a button is disabled by
 * its own prompt and not by a different one.
 */
function RepairButton({ sessionId, repair: { label, prompt } }: { sessionId: string; repair: Repair }) {
  return (
    <Button
      type="button"
      size="sm"
      disabled={useIsSending(sessionId, prompt)}
      title="Types a prompt into the Claude terminal"
      onClick={() => void sendText(sessionId, prompt)}
    >
      {label}
    </Button>
  );
}

/** Merges a pull request. The dialog stays open until that has succeeded or failed. */
function merge(sessionId: string, pr: PullRequest): Promise<void> {
  const { number } = pr;
  return askInDialog<void>((close) => (
    <MergePullRequestDialog
      pr={pr}
      onClose={() => close()}
      onMerge={async (method, deleteBranch) => {
        // Does not reject if the merge fails, because `runStep` catches the error, shows it and
        // returns null. `close` is therefore reached after a failure too, which matters because
        // the dialog stays busy until then.
        await runOnGitHub(sessionId, MERGE, () =>
          server.focus.git.prMerge.mutate({ sessionId, number, method, deleteBranch }, longCall),
        );
        close();
      }}
    />
  ));
}

async function runOnGitHub(
  sessionId: string,
  label: string,
  step: () => Promise<{ ok: boolean; output: string; note?: string }>,
): Promise<void> {
  // Null means that the call failed or that the same step is still running. Failures and refusals
  // have already been shown by `runStep`, and "gh refused." is its text when there is no output.
  const answer = await runStepOnce(sessionId, label, step, "gh refused.");
  // A note has already been shown as a warning by `runStep`, so a plain success notice is left out
  // in that case.
  if (answer?.ok && !answer.note) showToast(`${label} done`, "success");
  // Needed in addition to the reload in `runStep`, which doesn't include the pull request. Without
  // it, the card would show the old state until the next poll.
  refreshBranch(sessionId);
}
