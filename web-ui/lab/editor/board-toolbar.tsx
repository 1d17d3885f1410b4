import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Spinner } from "../../kit/loading.js";
import { Delayed } from "../../shell/on-demand.js";

interface BoardToolbarProps {
  /** How many steps there are. */
  undoSteps: number;
  redoSteps: number;
  isHeld: boolean;
  onUndo: () => void;
  onRedo: () => void;
}

export function BoardToolbar({ undoSteps, redoSteps, isHeld, onUndo, onRedo }: BoardToolbarProps) {
  const undoTitle = undoSteps ? `Undo (${counted(undoSteps, "step")}) — Ctrl+Z` : "Nothing to undo";
  const redoTitle = redoSteps ? `Redo (${counted(redoSteps, "step")}) — Ctrl+Shift+Z` : "Nothing to redo";
  return (
    <div
      role="toolbar"
      aria-label="History"
      className="absolute top-2 right-2 z-1 flex items-center gap-0.5 rounded-control border border-hairline bg-surface-1 p-0.5 shadow-card"
    >
      {isHeld && (
        <Delayed>
          <Spinner className="mx-1.5 text-muted" />
        </Delayed>
      )}
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title={undoTitle}
        disabled={isHeld || undoSteps === 0}
        onClick={onUndo}
      >
        Undo
      </Button>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title={redoTitle}
        disabled={isHeld || redoSteps === 0}
        onClick={onRedo}
      >
        Redo
      </Button>
    </div>
  );
}
