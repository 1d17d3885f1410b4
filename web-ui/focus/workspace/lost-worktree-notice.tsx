import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { StackedNotice } from "../../shell/cards/notice-stack.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

const POLL_MS = 10_000;
/** A shell or a side chat brings it back as well. */
const LOST_POLL_MS = 2_000;

/** The branch of a session's worktree that somebody has removed; null while it is there. */
export function useLostWorktree(sessionId: string, folder: string): string | null {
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

export function LostWorktreeNotice({ sessionId, branch }: { sessionId: string; branch: string }) {
  const isBusy = useIsUnderWay(workOf(sessionId));
  return (
    <StackedNotice
      actions={
        <Button type="button" size="sm" disabled={isBusy} onClick={() => void bringBack(sessionId)}>
          Bring it back
        </Button>
      }
    >
      This session's worktree was removed. Its work is on {branch}.
    </StackedNotice>
  );
}

async function bringBack(sessionId: string): Promise<void> {
  await onceAtATime(workOf(sessionId), async () => {
    try {
      await server.focus.bringBackWorktree.mutate({ sessionId }, longCall);
      await pageCache.focus.invalidate();
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}
