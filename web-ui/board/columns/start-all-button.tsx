/*
 * Offers a button that starts all tasks of the backlog, and shows nothing if the board has no
 * files. While a start is under way for this project, the button is disabled and shows dots.
 */
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { useBoard } from "../board-context.js";
import { useIsStartingAll } from "../start-all.js";

export function StartAllButton() {
  const { slug, hasFiles, startAll } = useBoard();
  const isStarting = useIsStartingAll(slug);
  if (!hasFiles) return null;
  return (
    <Button
      type="button"
      variant="icon"
      title="Start all backlog tasks (Ctrl+B)"
      aria-label="Start all backlog tasks"
      disabled={isStarting}
      onClick={startAll}
      className="size-7!"
    >
      {isStarting ? "..." : <Icon name="play" className="size-3.5!" />}
    </Button>
  );
}
