/*
 * Draws the floating undo and redo buttons in the corner of the board. It keeps no history itself:
 * the parent passes in both step counts and gets a callback for each click. With zero steps, a
 * button receives an obstacle text, while its disabled state depends on isHeld alone.
 */
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Spinner } from "../../kit/loading.js";
import { Delayed } from "../../shell/on-demand.js";

interface BoardToolbarProps {
  /** How many steps can be undone. */
  undoSteps: number;
  redoSteps: number;
  /**
   * While true, both buttons are disabled whatever the counts are, and a spinner is mounted inside
   * Delayed, to the left of them.
   */
  isHeld: boolean;
  onUndo: () => void;
  onRedo: () => void;
}

export function BoardToolbar({ undoSteps, redoSteps, isHeld, onUndo, onRedo }: BoardToolbarProps) {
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
        title={`Undo (${counted(undoSteps, "step")}) — Ctrl+Z`}
        disabled={isHeld}
        obstacle={undoSteps === 0 ? "Nothing to undo" : null}
        onClick={onUndo}
      >
        Undo
      </Button>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title={`Redo (${counted(redoSteps, "step")}) — Ctrl+Shift+Z`}
        disabled={isHeld}
        obstacle={redoSteps === 0 ? "Nothing to redo" : null}
        onClick={onRedo}
      >
        Redo
      </Button>
    </div>
  );
}
