/*
 * Renders what reading a redirect map found, and offers two checks on the same files. The summary
 * only formats the analysis it is given. Both checks send the longest file apart from the others,
 * but they end differently: the audit's answer stays in the mutation and is listed in place, while
 * the destination check is started as background work and reported to the parent through a
 * callback.
 */
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { startWork } from "../start-work.js";
import { type MapAnalysis, type MapFile, PASTED, withLongestFirst } from "./redirect-map.js";

const SHOWN_CHARACTERS = 60;
const SHOWN_ISSUES = 60;
/**
 * Key under which a start is registered. runOnceAtATime and useIsUnderWay have to get the same
 * text, or the button wouldn't be disabled while a start is under way.
 */
const CHECK = "destination check";

export function AnalysisSummary({ analysis }: { analysis: MapAnalysis }) {
  const { read, total, autoFixed, counts, unreadable, unreadableCount } = analysis;
  // The count can exceed the list that came with it: with 250 counted and 200 listed, the last row
  // announces 50 more.
  const more = unreadableCount - unreadable.length;
  // Drops the kinds that occur 0 times. If no kind is left, the joined text is empty and "nothing
  // wrong found" is shown instead.
  const found = Object.entries(counts).filter(([, count]) => count > 0);
  return (
    <div className="flex flex-col gap-1">
      <p className="font-semibold">
        {total} rules, from {counted(read.length, "file")}.
      </p>
      {read.map(({ name, rules, format }) => (
        <p key={name} className="wrap-anywhere text-muted">
          {name} — {rules} rules, read as {format}
        </p>
      ))}
      <p>{autoFixed} fixed automatically — chains collapsed, duplicates removed, self-redirects dropped.</p>
      <p className="text-muted">
        {found.map(([kind, count]) => `${count} ${kind}`).join(", ") || "nothing wrong found"}
      </p>
      {unreadable.length > 0 && (
        <details>
          <summary className="cursor-pointer wrap-anywhere text-warn">
            {counted(unreadableCount, "line")} could not be read, e.g.{" "}
            {unreadable[0]?.line.slice(0, SHOWN_CHARACTERS)}
          </summary>
          <p className="pt-1 text-muted">Check whether they redirect elsewhere.</p>
          <ul className="max-h-60 overflow-auto font-mono text-label">
            {unreadable.map(({ line }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a file can have the same line twice.
              <li key={index} className="wrap-anywhere">
                {line}
              </li>
            ))}
            {more > 0 && <li className="text-faint">…and {more} more, not shown here.</li>}
          </ul>
        </details>
      )}
    </div>
  );
}

interface MapChecksProps {
  files: readonly MapFile[];
  siteUrl: string;
  /**
   * Called once the destination check has started, not when it has finished. The audit doesn't
   * call it.
   */
  onStarted: () => void;
}

/** Runs the scripts that check a map. */
export function MapChecks({ files, siteUrl, onStarted }: MapChecksProps) {
  const audit = rpc.seo.runAudit.useMutation({ trpc: longCall });
  const isStarting = useIsUnderWay(CHECK);
  // With files of 3, 9 and 5 characters, the one with 9 becomes redirectsCsv, and the other two
  // stay in `files`.
  const input = { ...withLongestFirst(files), siteUrl };
  const check = () =>
    runOnceAtATime(CHECK, async () => {
      // Leave out pasted maps, because they would all have the same name. A run without a name is labelled with its
      // number of rules instead.
      const label = files.flatMap(({ name }) => (name === PASTED ? [] : [name])).join(", ");
      const hasStarted = await startWork({
        begin: () => server.seo.startDestinationCheck.mutate({ ...input, label }, longCall),
        startedText: "Checking destinations. It is under Recent work.",
        failureText: "Couldn't start the check",
      });
      if (hasStarted) onStarted();
    });
  // Until the first audit has answered, the defaults leave nothing to list. `error` comes inside
  // an answer, whereas audit.error means that the call itself failed. The first takes precedence
  // below.
  const { issues = [], truncated = 0, summary, error } = audit.data ?? {};
  // Adds the issues that were received but aren't listed to those that were cut off before. With
  // 75 issues and 20 truncated, this is 15 + 20 = 35. Without Math.max, 10 issues would count as
  // -50.
  const more = Math.max(0, issues.length - SHOWN_ISSUES) + truncated;
  return (
    <section className="flex flex-col gap-3" aria-label="Checks">
      <div className="flex flex-wrap gap-3">
        <Button type="button" size="sm" disabled={audit.isPending} onClick={() => audit.mutate(input)}>
          {audit.isPending ? "Auditing…" : "Run the audit script"}
        </Button>
        <Button type="button" size="sm" disabled={isStarting} onClick={() => void check()}>
          {isStarting ? "Starting…" : "Check destinations are live"}
        </Button>
      </div>
      <Failure>{error ?? (audit.error && errorSentence(audit.error))}</Failure>
      {summary && <pre className="font-mono text-label whitespace-pre-wrap">{summary}</pre>}
      {issues.length > 0 && (
        <ul className="flex max-h-80 flex-col gap-1 overflow-auto text-label">
          {issues.slice(0, SHOWN_ISSUES).map(({ issue, source, detail }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: one source can be listed twice for the same fault.
            <li key={index} className="wrap-anywhere">
              <span className="text-muted">{issue}</span> <span className="font-mono">{source}</span>
              {detail && ` — ${detail}`}
            </li>
          ))}
          {more > 0 && <li className="text-faint">…and {more} more, not shown here.</li>}
        </ul>
      )}
    </section>
  );
}
