import type { FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { EarlierConversations } from "./earlier-conversations.js";
import { startAction } from "./not-running.js";

export interface StartButtonsProps {
  session: FocusSession;
  canResume: boolean;
  /** Whether the agent is being started. */
  spawning: boolean;
  onSpawn: (mode: "fresh" | "resume", conversation?: string) => void;
}

const NO_FOLDER = "Choose a working project directory first";

interface PlacedStartButtonsProps extends StartButtonsProps {
  /** Moves the focus to the field for the missing folder. Only set in the setup drawer, which has that field. */
  onChooseFolder?: () => void;
  /** Whether that field contains a folder that isn't saved yet. */
  hasTypedFolder?: boolean;
}

/** The buttons to start the session's agent, or the reason why it can't be started. */
export function StartButtons(props: PlacedStartButtonsProps) {
  const { session, canResume, spawning, onSpawn, onChooseFolder, hasTypedFolder = false } = props;
  const isClaude = session.runtime === "claude";
  const action = startAction(session, canResume);
  if (action === "hidden") return null;
  if (action === "resume") {
    return (
      <>
        <Button type="button" variant="primary" disabled={spawning} onClick={() => onSpawn("resume")}>
          Resume conversation
        </Button>
        {!spawning && (
          <EarlierConversations
            session={session}
            onResume={(conversation) => onSpawn("resume", conversation)}
          />
        )}
        <Button type="button" disabled={spawning} onClick={() => onSpawn("fresh")}>
          Start fresh
        </Button>
      </>
    );
  }
  const needsFolder = isClaude && !session.workingProjectDir && !spawning;
  if (needsFolder && onChooseFolder) {
    return (
      <>
        {!hasTypedFolder && <span className="text-label text-muted">{NO_FOLDER}</span>}
        <Button type="button" variant={hasTypedFolder ? "primary" : undefined} onClick={onChooseFolder}>
          Spawn Claude
        </Button>
      </>
    );
  }
  return (
    <Button
      type="button"
      variant="primary"
      disabled={spawning}
      obstacle={needsFolder ? NO_FOLDER : null}
      onClick={() => onSpawn("fresh")}
    >
      {spawning ? "Starting…" : isClaude ? "Spawn Claude" : "Connect"}
    </Button>
  );
}
