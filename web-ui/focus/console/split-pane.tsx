import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { followPointer } from "../../shell/follow-pointer.js";
import { clampRatio, MAX_RATIO, MIN_RATIO } from "../model/layout.js";

const STEP = 0.02;
const LARGE_STEP = 0.1;
const percent = (ratio: number) => Math.round(ratio * 100);

const steps = {
  stacked: { ArrowUp: -1, ArrowDown: 1 },
  side: { ArrowLeft: -1, ArrowRight: 1 },
} as const;

interface SplitPaneProps {
  /** "stacked" puts the first pane above the second. */
  orientation: "stacked" | "side";
  /** The first pane's share of the space. */
  ratio: number;
  onRatio: (ratio: number) => void;
  first: ReactNode;
  second: ReactNode;
  minimized: "none" | "first" | "second";
  /**
   * Whether the second pane shows an agent below the first one. If the window has little height, the pane then keeps
   * enough room for the agent's questions, as a card's terminal does.
   */
  isAgentBelow?: boolean;
  /** The label and the action of the strip that replaces a minimized pane. */
  restore?: { label: string; onRestore: () => void };
}

/**
 * Two panes with a movable bar between them. A minimized pane stays mounted, so that a terminal in it keeps its state.
 */
export function SplitPane(props: SplitPaneProps) {
  const { orientation, ratio, onRatio, first, second, minimized, restore } = props;
  const frame = useRef<HTMLDivElement>(null);
  const [live, setLive] = useState<number | null>(null);
  const share = live ?? ratio;
  const isStacked = orientation === "stacked";

  const drag = (event: PointerEvent<HTMLElement>) => {
    const box = frame.current?.getBoundingClientRect();
    if (!box) return;
    const pressed = isStacked ? event.clientY - box.top : event.clientX - box.left;
    const size = isStacked ? box.height : box.width;
    let last = ratio;
    followPointer(
      event,
      (right, down) => {
        last = clampRatio((pressed + (isStacked ? down : right)) / size);
        setLive(last);
      },
      () => {
        setLive(null);
        onRatio(last);
      },
    );
  };
  const step = (event: KeyboardEvent) => {
    const sign: number | undefined = Reflect.get(steps[orientation], event.key);
    if (!sign || event.altKey) return;
    event.preventDefault();
    onRatio(clampRatio(ratio + sign * (event.shiftKey ? LARGE_STEP : STEP)));
  };

  const strip = restore && <RestoreStrip isStacked={isStacked} {...restore} />;
  const paneStyle = (part: number) => (minimized === "none" ? { flexGrow: part } : undefined);
  const paneClass = (isHidden: boolean) =>
    isHidden ? "hidden" : "flex min-h-0 min-w-0 flex-1 basis-0 flex-col overflow-hidden";
  return (
    <div ref={frame} className={classNames("flex min-h-0 min-w-0 flex-1", isStacked && "flex-col")}>
      {minimized === "first" && strip}
      <div className={paneClass(minimized === "first")} style={paneStyle(share)}>
        {first}
      </div>
      {minimized === "none" && (
        // biome-ignore lint/a11y/useSemanticElements: the user can't move a line of text.
        <div
          role="separator"
          aria-orientation={isStacked ? "horizontal" : "vertical"}
          aria-label="Drag to resize"
          aria-valuemin={percent(MIN_RATIO)}
          aria-valuemax={percent(MAX_RATIO)}
          aria-valuenow={percent(share)}
          tabIndex={0}
          title="Drag to resize"
          onPointerDown={drag}
          onKeyDown={step}
          className={classNames(
            "focus-inset shrink-0 touch-none border-hairline transition-colors hover:bg-accent/40 active:bg-accent/60",
            isStacked ? "h-2 cursor-row-resize border-t" : "w-2 cursor-col-resize border-l",
          )}
        />
      )}
      <div
        className={classNames(
          paneClass(minimized === "second"),
          props.isAgentBelow && isStacked && "[@media(height<45rem)]:min-h-62",
        )}
        style={paneStyle(1 - share)}
      >
        {second}
      </div>
      {minimized === "second" && strip}
    </div>
  );
}

/** The selector of the strip that replaces a minimized pane. */
export const RESTORE = "[data-restore]";

interface RestoreStripProps {
  isStacked: boolean;
  label: string;
  onRestore: () => void;
}

function RestoreStrip({ isStacked, label, onRestore }: RestoreStripProps) {
  const name = `Restore the ${label.toLowerCase()}`;
  return (
    <button
      type="button"
      data-restore=""
      aria-label={name}
      title={name}
      onClick={onRestore}
      className={classNames(
        "focus-inset flex shrink-0 items-center justify-center gap-2 border-hairline text-label text-muted hover:text-ink",
        isStacked ? "h-7 w-full border-y" : "w-7 border-x [writing-mode:vertical-rl]",
      )}
    >
      <Icon name="restore" />
      {label}
    </button>
  );
}
