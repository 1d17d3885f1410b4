/*
 * Presents the boards of a blueprint in a dialog over the whole window and can print them. One
 * piece of state, the wanted board, decides what is shown; the side list, the breadcrumbs, the
 * arrow keys and the nodes that have a board all set it through the same openBoard. Printing runs
 * through the steps of usePrint, and once the pictures are ready, PrintSheet prints them and
 * reports back through finish. The dialog is rendered into the body, outside the layout of the
 * page below.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { boardOrder, ROOT_BOARD } from "../../../common/lab/board-tree.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { holdTab } from "../../kit/hold-tab.js";
import { useKeptFocus } from "../../kit/kept-focus.js";
import { topmostModal, useLayer } from "../../kit/layer.js";
import { Spinner } from "../../kit/loading.js";
import { BoardView } from "../canvas/board-view.js";
import { allNodesById, breadcrumbPath } from "../model/board-path.js";
import { PrintSheet } from "../pictures/print-sheet.js";
import { Breadcrumbs } from "./breadcrumbs.js";
import { usePrint } from "./use-print.js";

export interface PresentModeProps {
  blueprint: Blueprint;
  /** The first board to show. */
  boardKey: string;
  onClose: () => void;
}

/** Shows the Lab's boards one by one in the whole window. They can't be edited. */
export function PresentMode({ blueprint, boardKey, onClose }: PresentModeProps) {
  const { boards } = blueprint;
  const order = useMemo(() => boardOrder(boards), [boards]);
  const [wanted, openBoard] = useState(boardKey);
  // The blueprint can change while it is presented. If the wanted board is no longer in the order,
  // the root board is shown instead. The wanted key is kept, so that board returns if it
  // reappears.
  const current = order.includes(wanted) ? wanted : ROOT_BOARD;
  const { printing, print, finish } = usePrint(blueprint);
  const isPrinting = printing.step !== "none";

  const dialog = useRef<HTMLDivElement>(null);
  // Escape is ignored in each step of printing, so it can't unmount the print in progress.
  useLayer({ isOpen: true, element: dialog, onEscape: () => !isPrinting && onClose() });
  useKeptFocus(dialog);
  // Moves the focus into the dialog before the first paint, without scrolling the page.
  useLayoutEffect(() => dialog.current?.focus({ preventScroll: true }), []);

  // An effect event sees the current board, order and print step on each key press, though the
  // listener below is added just once.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // The listener is on the window, so it also hears keys meant for a dialog that lies on top.
    // Those are left alone.
    if (!dialog.current || topmostModal() !== dialog.current) return;
    holdTab(event, dialog.current);
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    // Keys other than the two arrows have no step. Arrows with Ctrl, Meta or Alt stay with the
    // browser, and arrows that another handler has used, such as one in the board, don't also
    // change the board.
    if (!step || isPrinting || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey)
      return;
    event.preventDefault();
    // Wraps around at both ends. With 4 boards, right from index 3 gives 4 % 4 = 0, the first.
    // Left from index 0 gives -1 % 4 = -1, which at() reads as the last.
    const next = order.at((order.indexOf(current) + step) % order.length);
    if (next) openBoard(next);
  });
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);

  return createPortal(
    <div
      ref={dialog}
      role="dialog"
      aria-modal="true"
      aria-label={`Present ${blueprint.name}`}
      tabIndex={-1}
      className="fixed inset-0 z-dialog flex bg-bg max-sm:flex-col"
    >
      <BoardList boards={boards} order={order} current={current} onOpen={openBoard} />
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        <header className="flex h-12 shrink-0 items-center gap-3 border-b border-hairline bg-surface-1 px-4">
          <h2 className="max-w-80 truncate text-title" title={blueprint.name}>
            {blueprint.name}
          </h2>
          <span aria-hidden="true" className="h-5 border-l border-hairline-strong" />
          <Breadcrumbs boards={boards} boardKey={current} onNavigate={openBoard} />
          <span className="flex-1" />
          {isPrinting && (
            <span className="digits flex shrink-0 items-center gap-2 text-muted">
              <Spinner />
              {printing.step === "rendering" && printing.done > 0
                ? `Rendering board ${printing.done} of ${printing.total}…`
                : "Preparing print…"}
            </span>
          )}
          <Button type="button" disabled={isPrinting} onClick={print}>
            Print
          </Button>
          <Button type="button" variant="ghost" disabled={printing.step === "rendering"} onClick={onClose}>
            Close
          </Button>
        </header>
        <BoardArea blueprint={blueprint} boardKey={current} onOpen={openBoard} />
      </div>
      {printing.step === "printing" && (
        <PrintSheet boards={boards} pictures={printing.pictures} onPrinted={finish} />
      )}
    </div>,
    document.body,
  );
}

interface BoardListProps {
  boards: Blueprint["boards"];
  order: readonly string[];
  current: string;
  onOpen: (boardKey: string) => void;
}

function BoardList({ boards, order, current, onOpen }: BoardListProps) {
  const nodes = useMemo(() => allNodesById(boards), [boards]);
  // Only the button of the current board gets this ref, so the effect below can scroll it into
  // view when the board was changed from elsewhere, such as by an arrow key.
  const chosen = useRef<HTMLButtonElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when another board is selected.
  useEffect(() => void chosen.current?.scrollIntoView({ block: "nearest" }), [current]);
  return (
    <nav
      aria-label="Boards"
      className="flex w-60 shrink-0 flex-col overflow-y-auto border-r border-hairline bg-surface-1 p-2 max-sm:max-h-1/4 max-sm:w-full max-sm:border-r-0 max-sm:border-b"
    >
      <h3 className="px-2 py-2 text-label font-semibold text-faint">Boards</h3>
      {order.map((key) => {
        // The length of the path sets the indent: a path of 1 gives 0.5rem and a path of 3 gives
        // 0.5 + 0.75 * 2 = 2rem.
        const path = breadcrumbPath(boards, nodes, key);
        const name = path.at(-1)?.name ?? key;
        return (
          <button
            key={key}
            ref={key === current ? chosen : undefined}
            type="button"
            title={name}
            aria-current={key === current ? "page" : undefined}
            onClick={() => onOpen(key)}
            style={{ paddingLeft: `${0.5 + 0.75 * (path.length - 1)}rem` }}
            className={classNames(
              "focus-inset h-8 shrink-0 truncate rounded-control pr-2 text-left transition-colors",
              key === current ? "bg-accent-soft text-ink" : "text-muted hover:bg-surface-2 hover:text-ink",
            )}
          >
            {name}
          </button>
        );
      })}
    </nav>
  );
}

interface BoardAreaProps {
  blueprint: Blueprint;
  boardKey: string;
  /**
   * Called for a node only if its id is an own key of the boards, so a node without a board of its
   * own does nothing.
   */
  onOpen: (boardKey: string) => void;
}

function BoardArea({ blueprint, boardKey, onOpen }: BoardAreaProps) {
  const area = useRef<HTMLDivElement>(null);
  // Null until the area has been measured. BoardView needs a width and height in pixels, so it
  // isn't rendered before.
  const [size, setSize] = useState<{ width: number; height: number } | null>(null);
  // Measures before the first paint, so the board doesn't appear late, and then follows each
  // change in size until the area is unmounted.
  useLayoutEffect(() => {
    const element = area.current;
    if (!element) return;
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={area} className="min-h-0 flex-1 overflow-hidden">
      {size && (
        <BoardView
          key={boardKey}
          {...size}
          blueprint={blueprint}
          boardKey={boardKey}
          interactive
          onOpenNode={(id) => Object.hasOwn(blueprint.boards, id) && onOpen(id)}
        />
      )}
    </div>
  );
}
