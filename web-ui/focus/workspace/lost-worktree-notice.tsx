import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { StackedNotice } from "../../shell/cards/notice-stack.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { changeFolder } from "../setup/change-folder.js";

const POLL_MS = 10_000;
/** Poll more often while the worktree is missing, because a shell or a side chat can also recreate it. */
const LOST_POLL_MS = 2_000;

export type LostWorktree = NonNullable<RpcOutputs["focus"]["lostWorktree"]>;

/** Describes a session's worktree if it was deleted. Null if it still exists, or if the session has none. */
export function useLostWorktree(sessionId: string, folder: string): LostWorktree | null {
  const { data } = rpc.focus.lostWorktree.useQuery(
    { sessionId },
    {
      enabled: folder !== "",
      refetchInterval: ({ state }) => (state.data ? LOST_POLL_MS : POLL_MS),
      refetchOnWindowFocus: true,
    },
  );
  return data ?? null;
}

const workOf = (sessionId: string) => `bring back ${sessionId}`;

interface LostWorktreeNoticeProps {
  sessionId: string;
  lost: LostWorktree;
  /**
   * Whether an agent is running. The folder can't be changed then, because the agent keeps the one in which it was
   * started.
   */
  claudeRunning: boolean;
}

export function LostWorktreeNotice({ sessionId, lost, claudeRunning }: LostWorktreeNoticeProps) {
  const isBusy = useIsUnderWay(workOf(sessionId));
  const { state, home } = lost;
  const button = (label: string, work: () => Promise<unknown>, obstacle: string | null = null) => (
    <Button
      type="button"
      size="sm"
      disabled={isBusy}
      obstacle={obstacle}
      onClick={() => void settle(sessionId, work)}
    >
      {label}
    </Button>
  );
  return (
    <StackedNotice
      actions={
        state === "free" || state === "unknown"
          ? button("Bring it back", () => server.focus.bringBackWorktree.mutate({ sessionId }, longCall))
          : home &&
            button(
              `Go on in ${home.name}`,
              () => changeFolder(sessionId, home.path),
              claudeRunning ? "End the session first." : null,
            )
      }
    >
      {lostText(lost)}
    </StackedNotice>
  );
}

function lostText({ state, branch, takenBy }: LostWorktree): string {
  if (state === "gone") return `This session's worktree was removed, and its branch ${branch} is gone, too.`;
  const removed = "This session's worktree was removed.";
  if (state === "taken") return `${removed} Its branch ${branch} is checked out in ${takenBy}.`;
  return state === "free" ? `${removed} Its work is on ${branch}.` : removed;
}

async function settle(sessionId: string, work: () => Promise<unknown>): Promise<void> {
  await runOnceAtATime(workOf(sessionId), async () => {
    try {
      await work();
      await pageCache.focus.invalidate();
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}
