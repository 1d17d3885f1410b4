import { skipToken } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { errorSentence } from "../../../kit/error-sentence.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import {
  type BranchNotice,
  branchSwitchFailure,
  isNoticeOutdated,
  STASHED,
} from "./branch-switch-failure.js";

const STATUS_POLL_MS = 10_000;

/** Returns the branch that is checked out in a project's folder, and functions to switch it. */
export function useBranchSwitch(slug: string | null) {
  const input = slug === null ? skipToken : { slug };
  const list = rpc.project.branches.useQuery(input);
  const status = rpc.project.gitStatus.useQuery(input, { refetchInterval: STATUS_POLL_MS }).data;
  const cache = rpc.useUtils();
  const [notice, setNotice] = useState<BranchNotice | null>(null);
  if (notice && status && isNoticeOutdated(notice, status)) setNotice(null);

  // If the folder's status names another branch than the list, load the list again. This happens after a switch in a
  // terminal, because the status is read more often.
  const actual = status?.branch;
  const listed = list.data?.checkedOut;
  useEffect(() => {
    if (slug && actual !== undefined && listed !== undefined && actual !== listed)
      void cache.project.branches.invalidate({ slug });
  }, [slug, actual, listed, cache]);

  const checkout = useAction(rpc.project.checkoutBranch, {
    onDone: ({ stashed }, { slug: changed }) => {
      setNotice(stashed ? { message: `Switched. ${STASHED}`, isSwitched: true } : null);
      void cache.project.branches.invalidate({ slug: changed });
      void cache.project.gitStatus.invalidate({ slug: changed });
    },
    onFailed: (error, { slug: asked, branch }) => {
      const refusal = branchSwitchFailure(errorSentence(error, "Failed to switch branch"), branch);
      setNotice(refusal);
      // Only set `refusedOn` once the status has been read again. The cached status may be older than the changes that
      // prevent the switch, and the notice would disappear at once.
      void cache.project.gitStatus
        .fetch({ slug: asked }, { staleTime: 0 })
        .then(({ branch: refusedOn }) => setNotice((now) => (now === refusal ? { ...now, refusedOn } : now)))
        .catch(() => {});
    },
  });
  return {
    branches: list.data?.branches ?? [],
    /** Call this when the list opens, because branches are also created in terminals and for cards. */
    readBranches: () => void list.refetch(),
    status,
    notice,
    isBusy: checkout.isBusy,
    clearNotice: () => setNotice(null),
    switchTo: (branch: string) => {
      if (!slug || branch === status?.branch) return;
      setNotice(null);
      checkout.run({ slug, branch });
    },
    stashAndSwitch: (branch: string) => {
      if (slug) checkout.run({ slug, branch, stashFirst: true });
    },
  };
}
