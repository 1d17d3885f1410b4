/*
 * Shows the branch menu, the counts of commits to push and pull, and buttons for fetch, pull and
 * push. What it shows about the branch comes from the `status` prop. Each button runs its git
 * command on the server through `runStepOnce` and is disabled while the step of that name runs in
 * this session. Only a push can ask a question first.
 */
import { useEffect } from "react";
import type { GitStatus } from "../../../common/focus/git.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { longCall, server } from "../../kit/rpc.js";
import { BranchMenu } from "./branch-menu.js";
import { refreshBranch, runStepOnce, useIsRunning, withdrawDivergedNotice } from "./git-steps.js";

/**
 * These names tie a button to its step: `runStepOnce` starts the step under the name, and
 * `useIsRunning` looks for the same one. If the two differed, the button would stay enabled during
 * its step.
 */
const FETCH = "Fetch";
const PULL = "Pull";
const PUSH = "Push";

interface BranchToolbarProps {
  sessionId: string;
  status: GitStatus;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  /**
   * Handed on as a function, so that the menu can ask for the files at the moment of a switch.
   */
  unsavedPaths: () => readonly string[];
}

export function BranchToolbar({ sessionId, status, locked, unsavedPaths }: BranchToolbarProps) {
  const { branch, detached, ahead, behind } = status;
  // A branch without an upstream doesn't count as pushed, even with `ahead` at 0, because there is
  // nothing to compare it with.
  const hasAllPushed = status.upstream !== null && ahead === 0;
  // Remove the notice about a diverged branch once everything is pushed, because the user may have pushed in a shell.
  useEffect(() => {
    if (hasAllPushed) withdrawDivergedNotice(sessionId);
  }, [sessionId, hasAllPushed]);
  // `as const` keeps values such as "ghost" as literal types instead of `string`, so that they
  // still fit the button's props when spread.
  const button = { type: "button", variant: "ghost", size: "sm", className: "px-1.5!" } as const;
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-1 border-b border-hairline px-2 pb-2">
      <BranchMenu
        sessionId={sessionId}
        branch={branch}
        detached={detached}
        locked={locked}
        unsavedPaths={unsavedPaths}
      />
      {(ahead > 0 || behind > 0) && (
        <span title={`${ahead} to push, ${behind} to pull`} className="px-1 font-mono text-label text-muted">
          {`↑${ahead} ↓${behind}`}
        </span>
      )}
      <span className="ml-auto flex gap-0.5">
        <Button
          {...button}
          disabled={useIsRunning(sessionId, FETCH)}
          onClick={() => void fetchRemote(sessionId)}
        >
          Fetch
        </Button>
        <Button
          {...button}
          disabled={useIsRunning(sessionId, PULL)}
          obstacle={locked ? "Claude is working" : null}
          title="Fast-forward only"
          onClick={() => void pull(sessionId)}
        >
          Pull
        </Button>
        <Button
          {...button}
          disabled={useIsRunning(sessionId, PUSH)}
          onClick={() => void push(sessionId, status)}
        >
          Push
        </Button>
      </span>
    </div>
  );
}

async function fetchRemote(sessionId: string): Promise<void> {
  await runStepOnce(sessionId, FETCH, () => server.focus.git.fetch.mutate({ sessionId }, longCall));
}

async function pull(sessionId: string): Promise<void> {
  await runStepOnce(sessionId, PULL, () => server.focus.git.pull.mutate({ sessionId }, longCall));
}

async function push(sessionId: string, { branch, upstream }: GitStatus): Promise<void> {
  // True only for a named branch that tracks nothing. A detached head has no name to push under,
  // so it skips the question and sets no upstream.
  const isNew = branch !== null && upstream === null;
  if (isNew) {
    const isSure = await confirmDialog(
      `${branch} has no upstream yet. Push it to origin/${branch} and track it?`,
      { title: "Push branch", confirmLabel: "Push" },
    );
    if (!isSure) return;
  }
  // For a branch `feature/x` without an upstream, this is "feature/x". If an upstream exists, it
  // is undefined, and the existing tracking is left as it is.
  const setUpstream = isNew ? branch : undefined;
  await runStepOnce(sessionId, PUSH, () =>
    server.focus.git.push.mutate({ sessionId, setUpstream }, longCall),
  );
  // Reached once the step is over, but not after a declined question, which changes nothing.
  refreshBranch(sessionId);
}
