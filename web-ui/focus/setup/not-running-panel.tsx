/*
 * Tells the user why there is no terminal and what a start would use, above the buttons that start
 * the agent. It keeps no state: the session and the props decide which parts appear, setupBadges
 * turns the settings into labels, and StartButtons chooses between resuming and spawning.
 */
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { setupBadges } from "./not-running.js";
import { OpeningTexts } from "./opening-texts.js";
import { StartButtons, type StartButtonsProps } from "./start-buttons.js";

/**
 * Extends the props of the start buttons, because the panel passes those on unchanged.
 */
interface NotRunningPanelProps extends StartButtonsProps {
  /** What Claude printed if it ended during its last start. Null otherwise. */
  startFailure: string | null;
  /**
   * Stays available while the agent is being started, unlike the start buttons.
   */
  onEditSetup: () => void;
}

/** Shown instead of the agent's terminal. */
export function NotRunningPanel(props: NotRunningPanelProps) {
  // A startFailure is hidden while spawning is true, so the output of the last attempt doesn't
  // stand beside a new one. Only null means that there was no failure: an empty string still shows
  // the alert, with an empty box.
  const { session, canResume, spawning, startFailure, onSpawn, onEditSetup } = props;
  const isClaude = session.runtime === "claude";
  // Not used for a template, whose heading says to launch a copy instead.
  const idleTitle = isClaude ? "Claude is not running" : "The local model is not connected";
  // A stored claudeSessionId means that there was a conversation, so explain why resuming isn't
  // offered. Without an id nothing was lost, and no text appears.
  const isLost = isClaude && !!session.claudeSessionId && !canResume;
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto p-6">
      <div data-help="focus#spawn" className="m-auto flex max-w-lg flex-col items-center gap-4 text-center">
        <h3 className="text-title">
          {session.isTemplate
            ? "This is a template. Launch a copy from the sessions list to run it."
            : idleTitle}
        </h3>
        {startFailure !== null && !spawning && (
          <div role="alert" className="flex max-w-full flex-col gap-1 text-left">
            <p className="text-blocked">Claude ended before it was ready. It said:</p>
            <pre className="max-h-60 overflow-auto rounded-control border border-hairline p-2 font-mono text-label whitespace-pre-wrap wrap-anywhere">
              {startFailure}
            </pre>
          </div>
        )}
        {isLost && (
          <p className="text-label text-muted">
            The previous conversation cannot be resumed: its transcript is not on this machine.
          </p>
        )}
        <div className="flex flex-wrap justify-center gap-1.5">
          {setupBadges(session).map(({ label, isWarning }) => (
            <Badge key={label} tone={isWarning ? "warn" : "neutral"} className="wrap-anywhere">
              {label}
            </Badge>
          ))}
        </div>
        {isClaude && <OpeningTexts session={session} />}
        {/* Sticky, because the texts above can be taller than the panel, and the buttons would be out of sight. */}
        <div className="sticky -bottom-6 flex w-full flex-wrap justify-center gap-2 bg-surface-1 py-2">
          <StartButtons session={session} canResume={canResume} spawning={spawning} onSpawn={onSpawn} />
          <Button type="button" variant="ghost" onClick={onEditSetup}>
            Edit setup
          </Button>
        </div>
      </div>
    </div>
  );
}
