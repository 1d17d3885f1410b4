/*
 * Offers a trial run and a real run of the same reset, and puts the outcome into words. Both
 * buttons share one action, so a run of either disables both. The trial starts at once, while the
 * real run waits for a confirmation. What comes back is kept in one state, and the status area
 * chooses by its type how to render it.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

type Result = RpcOutputs["config"]["resetChromeDevtoolsMcp"];

/** Lets the user close all browsers that use the agents' shared profile, because a crashed one may still lock it. */
export function ChromeDevtoolsRecovery() {
  // A string is a failure, an object is a result, and null means that nothing has finished yet.
  // One state for both ensures that an old failure never stands next to a new result.
  const [outcome, setOutcome] = useState<Result | string | null>(null);
  const reset = useAction(rpc.config.resetChromeDevtoolsMcp, {
    onDone: setOutcome,
    onFailed: (error) => setOutcome(`Failed: ${errorSentence(error)}`),
  });
  // If the user declines, nothing is sent and the last outcome stays visible.
  const kill = async () => {
    const isMeant = await confirmDialog(
      "This closes the browser that all agents share. An agent that uses it now loses its pages.",
      { title: "Close the agents' browser", confirmLabel: "Close it", danger: true },
    );
    if (isMeant) reset.run({ dryRun: false });
  };
  return (
    <section>
      <h5 className="mb-2 text-label font-medium text-muted">Chrome DevTools MCP recovery</h5>
      <p className="note-width text-muted">
        Use this when chrome-devtools-mcp fails to launch with{" "}
        <code className="font-mono text-label">"browser already running for [profile]"</code> or sessions hang
        trying to start Chrome. Kills any process holding the shared automation profile and removes stale lock
        files so the next session starts clean.
      </p>
      <div className="mt-3 flex flex-wrap gap-2">
        <Button type="button" size="sm" disabled={reset.isBusy} onClick={() => reset.run({ dryRun: true })}>
          Check
        </Button>
        <Button type="button" size="sm" disabled={reset.isBusy} onClick={() => void kill()}>
          {reset.isBusy ? "Working…" : "Close the agents' browser"}
        </Button>
      </div>
      <div role="status" className="mt-3 empty:hidden">
        {typeof outcome === "string" && <p className="text-blocked wrap-anywhere">{outcome}</p>}
        {outcome && typeof outcome === "object" && (
          <>
            <p>{describeReset(outcome)}</p>
            <ul className="mt-1 list-disc pl-5 text-muted wrap-anywhere">
              {outcome.warnings.map((warning) => (
                <li key={warning}>{warning}</li>
              ))}
            </ul>
          </>
        )}
      </div>
    </section>
  );
}

/**
 * Leaves out the warnings, which the component lists below this sentence.
 */
export function describeReset({
  killed,
  locksRemoved,
  profileExists,
  dryRun,
}: Omit<Result, "warnings">): string {
  // A missing profile alone isn't enough. If one process was killed all the same, the sum is 1 and
  // the counts are reported, so that no kill goes unmentioned.
  if (!profileExists && killed + locksRemoved === 0)
    return "Profile dir doesn't exist yet — nothing to clean up.";
  // This plural is spelled out because it isn't formed with a mere "s", unlike that of "lock
  // file".
  const processes = counted(killed, "process", "processes");
  const files = counted(locksRemoved, "lock file");
  return dryRun
    ? `Would kill ${processes} and remove ${files}.`
    : `Done. Killed ${processes}, removed ${files}.`;
}
