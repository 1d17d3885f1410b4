import { useEffect } from "react";
import { openExternalLink } from "../../kit/external-link.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

const POLL_MS = 1500;

type Run = NonNullable<RpcOutputs["project"]["runStatus"]>;

export type ShownRun = Pick<Run, "status" | "url" | "command" | "log" | "error"> & { branch?: string };

/** Shown until the server reports the run. */
const STARTING: ShownRun = { status: "starting", url: null, command: null, log: [], error: null };

/**
 * Returns the state of a project's dev server, which keeps running while the panel is closed. Polls only while the
 * panel is open.
 */
export function useProjectRun(slug: string, isShown: boolean) {
  const cache = rpc.useUtils();
  const read = rpc.project.runStatus.useQuery({ slug }, { enabled: isShown, refetchInterval: POLL_MS }).data;
  const readAgain = () => cache.project.runStatus.invalidate({ slug });
  const start = useAction(rpc.project.runStart, { trpc: longCall, onDone: readAgain });
  const stop = useAction(rpc.project.runStop, { onDone: readAgain });
  useOpenAddress(isShown ? read : null);
  const run = start.isBusy && !isActive(read) ? STARTING : (read ?? null);
  return {
    run,
    isActive: isActive(run),
    isBusy: start.isBusy || stop.isBusy,
    start: (branch: string) => start.run({ slug, branch }),
    stop: () => stop.run({ slug }),
  };
}

function isActive(run: ShownRun | null | undefined): boolean {
  return !!run && ["starting", "installing", "running"].includes(run.status);
}

/**
 * The address that was last opened for each project. Kept outside of the component, because the user may leave the
 * board and come back during the same run.
 */
const opened = new Map<string, string>();

/**
 * Opens the address of each run once. Ignores a run that has ended, because it keeps its address but nothing responds
 * there.
 */
function useOpenAddress(run: Run | null | undefined): void {
  const url = run?.status === "running" ? run.url : null;
  const [projectId, startedAt] = [run?.projectId ?? "", run?.startedAt ?? 0];
  useEffect(() => {
    const address = `${startedAt} ${url}`;
    if (!url || opened.get(projectId) === address) return;
    opened.set(projectId, address);
    void openExternalLink(url);
  }, [projectId, startedAt, url]);
}
