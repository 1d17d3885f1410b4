import { type ReactNode, useState } from "react";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, rpc } from "../../../kit/rpc.js";
import { ToneStripe } from "../../../kit/surface-card.js";
import { useAction } from "../../../kit/use-action.js";
import { useDependencyStatus } from "../../dependency-status.js";
import { readStored, writeStored } from "../../stored.js";
import { type DependencyStatus, dependencyBannerState } from "./dependency-banner-state.js";
import { DependencyDetails } from "./dependency-details.js";

const DISMISSED_KEY = "plenara.dependencyBanner.dismissed";

/** Tells which tools this machine lacks, and what to do about it. */
export function DependencyBanner() {
  const cache = rpc.useUtils();
  const status = useDependencyStatus();
  const readAgain = () => cache.dependencies.status.invalidate();
  const [dismissed, setDismissed] = useState(() => readStored(DISMISSED_KEY));
  const [failure, setFailure] = useState<ReactNode>(null);
  const [installing, setInstalling] = useState<string | null>(null);
  const [isDetailed, setDetailed] = useState(false);

  const settle = (reason: ReactNode) => {
    setInstalling(null);
    setFailure(reason && <p className="mt-2 text-label wrap-anywhere">{reason}</p>);
    void readAgain();
  };
  const install = useAction(rpc.dependencies.install, {
    trpc: longCall,
    onDone: ({ ok, command }) => settle(ok ? null : <FailedCommand command={command} />),
    onFailed: (error) => settle(errorSentence(error)),
  });
  const recheck = useAction(rpc.dependencies.recheck, { trpc: longCall, onDone: readAgain });

  const banner = dependencyBannerState(status, dismissed);
  if (!banner) return null;
  const dismiss = () => {
    setDismissed(banner.dismissKey);
    writeStored(DISMISSED_KEY, banner.dismissKey);
  };
  const isBlocked = banner.tone === "blocked";
  return (
    <section
      aria-label="Missing tools"
      className={classNames(
        "relative shrink-0 border-b border-hairline bg-surface-1 bg-linear-to-r py-1.5 pr-3 pl-4",
        isBlocked ? "from-blocked/10 to-blocked/10" : "from-warn/10 to-warn/10",
      )}
    >
      <ToneStripe tone={isBlocked ? "blocked" : "warn"} />
      <div className="flex flex-wrap items-center justify-end gap-x-1">
        <h2
          className={classNames(
            // In a narrow window the buttons go below.
            "min-w-[min(20rem,100%)] flex-1 font-semibold",
            isBlocked ? "text-blocked-badge" : "text-warn-badge",
          )}
        >
          {banner.headline}
        </h2>
        <Button type="button" variant="ghost" size="sm" className="px-1.5!" onClick={() => setDetailed(true)}>
          Details
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="px-1.5!"
          disabled={recheck.isBusy}
          onClick={() => recheck.run()}
        >
          {recheck.isBusy ? "Checking…" : "Check again"}
        </Button>
        <Button type="button" variant="ghost" size="sm" className="px-1.5!" onClick={dismiss}>
          Dismiss
        </Button>
      </div>
      {/* A row, and the first line of the next: the board below is what people came for. */}
      <ul className="focus-inset grid max-h-15.5 grid-cols-[repeat(auto-fit,minmax(min(20rem,100%),1fr))] gap-x-6 gap-y-1.5 overflow-y-auto text-label">
        {banner.problems.map((problem) => (
          <ProblemRow
            key={problem.id}
            problem={problem}
            canInstall={banner.installable.includes(problem.id)}
            installing={installing}
            onInstall={() => {
              setInstalling(problem.id);
              install.run({ checkId: problem.id });
            }}
          />
        ))}
      </ul>
      {failure}
      {isDetailed && <DependencyDetails banner={banner} onClose={() => setDetailed(false)} />}
    </section>
  );
}

function FailedCommand({ command }: { command: string }) {
  return (
    <>
      <span className="font-mono">{command}</span> failed. Run it in a terminal to see why.
    </>
  );
}

interface ProblemRowProps {
  problem: DependencyStatus["problems"][number];
  canInstall: boolean;
  /** The problem whose installation runs. */
  installing: string | null;
  onInstall: () => void;
}

function ProblemRow({ problem, canInstall, installing, onInstall }: ProblemRowProps) {
  const { id, label, consequence, remedy } = problem;
  return (
    <li className="min-w-0 text-muted">
      <p title={consequence ?? undefined} className="truncate">
        <span className="font-mono text-ink">{label}</span>
        {consequence && ` — ${consequence}`}
      </p>
      {remedy && (
        <div className="flex h-6 items-center gap-2">
          <p title={remedy} className="truncate">
            Fix: <span className="font-mono">{remedy}</span>
          </p>
          {canInstall && (
            <Button
              type="button"
              size="sm"
              className="min-h-6!"
              disabled={installing !== null}
              onClick={onInstall}
            >
              {installing === id ? "Installing…" : "Install"}
            </Button>
          )}
        </div>
      )}
    </li>
  );
}
