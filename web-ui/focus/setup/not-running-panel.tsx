import type { FocusSession } from "../../../common/records/focus-session.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { setupBadges, startAction } from "./not-running.js";

interface NotRunningPanelProps {
  session: FocusSession;
  canResume: boolean;
  /** A start is under way. */
  spawning: boolean;
  onSpawn: (mode: "fresh" | "resume") => void;
  onEditSetup: () => void;
}

/** In place of the agent's terminal. */
export function NotRunningPanel(props: NotRunningPanelProps) {
  const { session, canResume, spawning, onSpawn, onEditSetup } = props;
  const isClaude = session.runtime === "claude";
  const action = startAction(session, canResume);
  const needsFolder = isClaude && !session.workingProjectDir;
  const idleTitle = isClaude ? "Claude is not running" : "The local model is not connected";
  const isLost = isClaude && !!session.claudeSessionId && !canResume;
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto p-6">
      <div data-help="focus#spawn" className="m-auto flex max-w-lg flex-col items-center gap-4 text-center">
        <h3 className="text-title">
          {session.isTemplate
            ? "This is a template. Launch a copy from the sessions list to run it."
            : idleTitle}
        </h3>
        <div className="flex flex-wrap justify-center gap-1.5">
          {setupBadges(session).map(({ label, isWarning }) => (
            <Badge key={label} tone={isWarning ? "warn" : "neutral"} className="wrap-anywhere">
              {label}
            </Badge>
          ))}
        </div>
        <div className="flex flex-wrap justify-center gap-2">
          {action === "resume" && (
            <>
              <Button type="button" variant="primary" disabled={spawning} onClick={() => onSpawn("resume")}>
                Resume conversation
              </Button>
              <Button type="button" disabled={spawning} onClick={() => onSpawn("fresh")}>
                Start fresh
              </Button>
            </>
          )}
          {action === "spawn" && (
            <Button
              type="button"
              variant="primary"
              disabled={spawning}
              obstacle={needsFolder && !spawning ? "Choose a working project directory first" : null}
              onClick={() => onSpawn("fresh")}
            >
              {spawning ? "Starting…" : isClaude ? "Spawn Claude" : "Connect"}
            </Button>
          )}
          <Button type="button" variant="ghost" onClick={onEditSetup}>
            Edit setup
          </Button>
        </div>
        {isLost && (
          <p className="text-label text-muted">
            The previous conversation cannot be resumed: its transcript is not on this machine.
          </p>
        )}
      </div>
    </div>
  );
}
