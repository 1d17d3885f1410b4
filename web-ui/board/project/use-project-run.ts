import { useEffect } from "react";
import { openExternalLink } from "../../kit/external-link.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

const POLL_MS = 1500;

type Run = NonNullable<RpcOutputs["project"]["runStatus"]>;

export type ShownRun = Pick<Run, "status" | "url" | "command" | "log" | "error"> & { branch?: string };

/** Until the server has told of it. */
const BEGUN: ShownRun = { status: "starting", url: null, command: null, log: [], error: null };

/** A project's dev server, which outlives whoever looks at it. Nothing is read while nobody does. */
export function useProjectRun(slug: string, isShown: boolean) {
  const cache = rpc.useUtils();
  const read = rpc.project.runStatus.useQuery({ slug }, { enabled: isShown, refetchInterval: POLL_MS }).data;
  const readAgain = () => cache.project.runStatus.invalidate({ slug });
  const start = useAction(rpc.project.runStart, { trpc: longCall, onDone: readAgain });
  const stop = useAction(rpc.project.runStop, { onDone: readAgain });
  useOpenAddress(isShown ? read : null);
  const run = start.isBusy && !isActive(read) ? BEGUN : (read ?? null);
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

/** By project. The board may be left and opened again while the same run goes on. */
const opened = new Map<string, string>();

/** Shows each run once. One that has ended keeps its address, but nobody answers there. */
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
