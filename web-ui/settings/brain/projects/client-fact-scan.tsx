/*
 * Starts and stops a scan of a project's brain, shows its progress, and moves the ticked facts to
 * the client. The scan runs on the server, so this component polls its status, and it loads the
 * suggestions only while the user has the list open. Start, stop and move all go through `run`,
 * which shares one busy flag and reloads status and suggestions even after a failure. The
 * component stores the unticked ids, not the ticked ones, so facts that arrive during a scan start
 * out ticked.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, rpc, server } from "../../../kit/rpc.js";
import { TickBox } from "../../../kit/tick-box.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";

interface ClientFactScanProps {
  project: string;
  /** The client whose brain gets the chosen facts. */
  clientName: string;
}

const POLL_MS = 2_000;

/** Finds facts about the client in a project's brain, and moves them to the client's own brain. */
export function ClientFactScan({ project, clientName }: ClientFactScanProps) {
  // Asks again every 2 seconds while the last answer says "running", and stops at any other state.
  // After a start, the reload in `run` brings the first such answer, which sets the polling going.
  const status = rpc.brain.scanStatus.useQuery(
    { project },
    { refetchInterval: ({ state }) => (state.data?.state === "running" ? POLL_MS : false) },
  ).data;
  const isRunning = status?.state === "running";
  // Counts as 0 until the status is loaded, which also holds back the query for suggestions.
  const found = status?.found ?? 0;
  const [isOpen, setOpen] = useState(false);
  const [isBusy, setBusy] = useState(false);
  // `skipToken` keeps the query from being sent while the list is closed or nothing was found.
  // While a scan runs, an open list grows with each poll.
  const suggestions =
    rpc.brain.scanSuggestions.useQuery(isOpen && found > 0 ? { project } : skipToken, {
      refetchInterval: isRunning ? POLL_MS : false,
    }).data ?? [];
  const [unchecked, uncheck] = useState<ReadonlySet<string>>(new Set());
  // Goes through the current suggestions, so an unticked id that is no longer offered has no
  // effect. With a, b and c offered and b unticked, a and c are moved.
  const chosen = suggestions.filter(({ id }) => !unchecked.has(id)).map(({ id }) => id);

  const refresh = () =>
    Promise.all([pageCache.brain.scanSuggestions.invalidate(), pageCache.brain.scanStatus.invalidate()]);
  // Shows a failure as a toast and doesn't pass it on. The busy flag is cleared after the reload,
  // because the buttons would otherwise be usable while they still show the old state.
  const run = async (change: () => Promise<unknown>) => {
    setBusy(true);
    try {
      await change();
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    await refresh();
    setBusy(false);
  };
  const move = () =>
    run(async () => {
      try {
        const { skipped, failed } = await server.brain.scanMove.mutate({ project, ids: chosen }, longCall);
        // Reached only if the request succeeded, so after a failure the user's choice is kept.
        // After a move, all facts that are still offered are ticked again.
        uncheck(new Set());
        if (skipped.length > 0) {
          const [verb, it] = skipped.length === 1 ? ["was", "it"] : ["were", "them"];
          const entries = counted(skipped.length, "entry", "entries");
          showToast(`${entries} ${verb} not moved because the scan no longer offers ${it}.`, "warn");
        }
        if (failed.length > 0) {
          // The set drops repeated reasons: if three entries fail for the same reason, it is named
          // once.
          const reasons = [...new Set(failed.map(({ reason }) => reason))].join("; ");
          showToast(`${counted(failed.length, "entry", "entries")} could not move: ${reasons}`, "warn");
        }
      } finally {
        // Runs after a failure too, since some entries may have been moved before it. The error
        // then goes on to `run`, which shows it.
        await Promise.all([pageCache.brain.entries.invalidate(), pageCache.brain.projects.invalidate()]);
      }
    });
  // Without a status it isn't known whether to offer Start or Stop. This return must stay below
  // the hooks, which React needs in the same order on each render.
  if (!status) return null;
  return (
    <section aria-label="Client facts" className="flex flex-col items-start gap-2">
      <h5 className="text-label font-medium text-muted">Client facts</h5>
      {isRunning ? (
        <>
          <p className="digits" role="status">
            {`${status.judged.toLocaleString()} of ${status.total.toLocaleString()} judged`}
          </p>
          <Button
            type="button"
            size="sm"
            disabled={isBusy}
            onClick={() => void run(() => server.brain.scanStop.mutate({ project }))}
          >
            Stop
          </Button>
        </>
      ) : (
        <>
          {status.state === "stopped" && status.reason && <p className="text-muted">{status.reason}</p>}
          <Button
            type="button"
            size="sm"
            disabled={isBusy}
            onClick={() => void run(() => server.brain.scanStart.mutate({ project }, longCall))}
          >
            Scan for client facts
          </Button>
        </>
      )}
      {found > 0 && (
        <p className="flex flex-wrap items-center gap-2">
          {`${found.toLocaleString()} client ${found === 1 ? "fact" : "facts"} found`}
          <Button
            type="button"
            variant="ghost"
            size="sm"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            {isOpen ? "Hide" : "Review"}
          </Button>
        </p>
      )}
      {isOpen && found > 0 && (
        <div className="flex w-full flex-col gap-2">
          <ul className="flex max-h-80 flex-col gap-2 overflow-y-auto">
            {suggestions.map(({ id, title, reason }) => (
              <li key={id}>
                <label className="flex gap-2.5">
                  <TickBox
                    checked={!unchecked.has(id)}
                    onChange={({ target }) =>
                      uncheck(
                        new Set(
                          target.checked
                            ? [...unchecked].filter((other) => other !== id)
                            : [...unchecked, id],
                        ),
                      )
                    }
                    className="mt-0.5"
                  />
                  <span className="min-w-0 wrap-anywhere">
                    {title || id}
                    <span className="block text-label text-faint">{reason}</span>
                  </span>
                </label>
              </li>
            ))}
          </ul>
          <Button
            type="button"
            size="sm"
            className="self-start"
            disabled={isBusy || chosen.length === 0}
            onClick={() => void move()}
          >
            Move selected
          </Button>
          <p className="text-label text-faint">Moves to {clientName}.</p>
        </div>
      )}
    </section>
  );
}
