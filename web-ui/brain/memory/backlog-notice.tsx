/*
 * Reads the memory backlog of a project and shows it as a banner, with a requeue button if the
 * sessions are stuck. `backlogBanner` decides whether there is a banner and what it says. A
 * successful requeue invalidates the same query that feeds the banner, so the new count comes from
 * the server.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { pageCache } from "../../shell/page-cache.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { backlogBanner, requeueText } from "./memory-texts.js";

const POLL_MS = 5_000;

export function useMemoryBacklog(slug: string) {
  return rpc.memory.backlog.useQuery(
    { slug },
    {
      // Asks again every 5 seconds while sessions are pending. Without data, or at 0 pending,
      // polling stops, even if failed sessions still keep the banner up.
      refetchInterval: ({ state }) => ((state.data?.pending ?? 0) > 0 ? POLL_MS : false),
      trpc: { ...longCall, abortOnUnmount: true },
    },
  ).data;
}

/** Shows how many sessions have not become memories yet, and lets the user requeue them if they are stuck. */
export function BacklogNotice({ slug }: { slug: string }) {
  const backlog = useMemoryBacklog(slug);
  const [isBusy, setBusy] = useState(false);
  const [result, setResult] = useState<{ ok: boolean; text: string } | null>(null);
  const banner = backlog && backlogBanner(backlog);
  // This return must stay below the hooks, because React needs the same hooks on each render.
  if (!banner) return null;
  const requeue = async () => {
    setResult(null);
    setBusy(true);
    try {
      const answer = await server.memory.requeueStuck.mutate({ slug }, longCall);
      setResult(requeueText(answer));
      // Other outcomes changed nothing worth reloading, so only their text is shown.
      if (answer.outcome === "ok") await pageCache.memory.backlog.invalidate({ slug });
    } catch (error) {
      setResult({ ok: false, text: errorSentence(error, "Requeue failed.") });
    }
    setBusy(false);
  };
  return (
    <ScopeNotice tone={banner.isStuck ? "blocked" : "warn"}>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <p className="min-w-0 flex-1 basis-80">{banner.text}</p>
        {banner.isStuck && (
          <Button type="button" size="sm" disabled={isBusy} onClick={() => void requeue()}>
            {isBusy ? "Requeuing…" : "Requeue"}
          </Button>
        )}
      </div>
      {result && (
        <p role="status" className={result.ok ? "text-muted" : "text-blocked"}>
          {result.text}
        </p>
      )}
    </ScopeNotice>
  );
}
