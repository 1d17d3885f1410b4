/*
 * Looks up the pull request of the current branch and chooses what to show: its card, the reason
 * why the lookup failed, a hint on the base branch, or a button to open one. The answer is polled
 * and compared with the `branch` prop, and one for another branch is hidden and fetched again. The
 * order of the checks matters, because later returns rely on earlier ones having ruled out null
 * and failed lookups.
 */
import { useEffect } from "react";
import { Button } from "../../../kit/button.js";
import { ExternalLink } from "../../../kit/external-link.js";
import { rpc } from "../../../kit/rpc.js";
import { askInDialog } from "../../../shell/page-dialogs.js";
import { githubCompareUrl } from "../../model/github-compare-url.js";
import { refreshBranch } from "../git-steps.js";
import { OpenPullRequestDialog } from "./open-pull-request-dialog.js";
import { PullRequestCard } from "./pull-request-card.js";
import { lookupFailureText } from "./texts.js";

const POLL_MS = 60_000;
/**
 * How long the repository for the compare link counts as fresh, here one minute. Until then,
 * showing the link again needs no new request.
 */
const GITHUB_FRESH_MS = 60_000;

interface PullRequestPanelProps {
  sessionId: string;
  /** The folder's current branch. Null if the head is detached. */
  branch: string | null;
  /** Whether the agent is working in the folder. */
  locked: boolean;
}

export function PullRequestPanel({ sessionId, branch, locked }: PullRequestPanelProps) {
  // A failed lookup isn't retried at once. The next poll after a minute, or a return to the
  // window, tries again.
  const options = { retry: false, refetchOnWindowFocus: true, refetchInterval: POLL_MS };
  const { data } = rpc.focus.git.pr.useQuery({ sessionId }, options);
  // If the folder is on `fix` but the answer is for `main`, this is true and the panel stays empty
  // until an answer for `fix` arrives. It is false while there is no data, so the first load
  // doesn't cause a second one.
  const isOld = data !== undefined && data.branch !== branch;
  // Reload if the folder has switched to another branch, perhaps in a terminal.
  useEffect(() => {
    if (isOld) refreshBranch(sessionId);
  }, [isOld, sessionId]);
  // Must come after the hooks above, because React needs the same hooks in the same order on every
  // render.
  if (!data || isOld || branch === null) return null;
  const { base, lookup } = data;
  // Without a usable lookup, the user can still get to GitHub through the compare link, provided
  // that there is a base other than the branch itself.
  if (lookup.kind !== "ok") {
    const text = lookupFailureText(lookup);
    return (
      <Line>
        <span title={text} className="min-w-0 truncate">
          {text}
        </span>
        {base !== null && base !== branch && (
          <CompareLink sessionId={sessionId} base={base} branch={branch} />
        )}
      </Line>
    );
  }
  // Checked before the base, so an existing pull request is shown even if no base is known.
  if (lookup.pr) return <PullRequestCard sessionId={sessionId} pr={lookup.pr} locked={locked} />;
  if (base === null) return null;
  if (base === branch) {
    return (
      <Line>
        <span title="A pull request merges one branch into another. From the base branch there is nothing to merge; make a branch first (the branch button, or Work in a new worktree in Setup).">
          On {branch}, the base branch: create a branch to open a pull request.
        </span>
      </Line>
    );
  }
  return (
    <Line>
      <span title={`${branch} has no pull request against ${base}.`} className="grow">
        No pull request yet
      </span>
      <Button type="button" size="sm" onClick={() => void openPullRequest(sessionId, branch, base)}>
        Open pull request
      </Button>
    </Line>
  );
}

function Line({ children }: { children: React.ReactNode }) {
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-x-2 gap-y-1 border-b border-hairline px-3 py-1.5 text-label text-muted">
      {children}
    </div>
  );
}

interface CompareLinkProps {
  sessionId: string;
  base: string;
  branch: string;
}

/**
 * A component of its own, so that the repository is only queried where the link is wanted. It
 * shows nothing until the repository is known, or if there is none.
 */
function CompareLink({ sessionId, base, branch }: CompareLinkProps) {
  const options = { retry: false, staleTime: GITHUB_FRESH_MS };
  const repo = rpc.focus.git.github.useQuery({ sessionId }, options).data?.repo;
  if (!repo) return null;
  return (
    <ExternalLink href={githubCompareUrl(repo, base, branch)} className="sentence-link">
      Open PR on GitHub
    </ExternalLink>
  );
}

/**
 * Opens the dialog outside of the panel, because the panel disappears with its tab and changes with each response from
 * GitHub.
 */
function openPullRequest(sessionId: string, branch: string, base: string): Promise<void> {
  // The branch and base are those at the click, so a later switch of branch doesn't change what an
  // open dialog is about.
  return askInDialog<void>((close) => (
    <OpenPullRequestDialog sessionId={sessionId} branch={branch} base={base} onClose={() => close()} />
  ));
}
