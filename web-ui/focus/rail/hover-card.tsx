import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { useLayer } from "../../kit/layer.js";

const MARGIN_PX = 8;
const CLOSE_DELAY_MS = 160;

/** The minimum width of a card, plus the margin next to it. */
const LEAST_ROOM_REM = 16 + 2;

/**
 * Whether there is enough room for a card next to the panel. Otherwise the card covers the panel, because it would be
 * too narrow to read.
 */
function hasRoomBeside(): boolean {
  const rem = Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
  const panel = document.querySelector("[data-rail-panel]");
  return !panel || panel.getBoundingClientRect().left >= LEAST_ROOM_REM * rem;
}

/** Returns the top position of a card. It is next to its row, but always inside the window. */
export function cardTop(rowTop: number, cardHeight: number, windowHeight: number): number {
  const room = windowHeight - cardHeight - MARGIN_PX;
  return room <= MARGIN_PX ? MARGIN_PX : Math.min(Math.max(rowTop, MARGIN_PX), room);
}

/**
 * Returns which row's card is open, and the handlers that open and close it. A card that opens on hover closes when the
 * pointer leaves it.
 */
export function useHoverCard() {
  const [open, setOpen] = useState<{ id: string; isHeld: boolean } | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const keep = () => clearTimeout(timer.current);
  /** Closes the card of this row only, because another row's card may be open by now. */
  const close = (id: string) => setOpen((card) => (card?.id === id ? null : card));
  const leave = () => {
    keep();
    timer.current = setTimeout(() => setOpen((card) => (card?.isHeld ? card : null)), CLOSE_DELAY_MS);
  };
  return {
    openId: open?.id ?? null,
    /** Whether the card has the focus and stays until it is closed, for example after it was opened with a key. */
    isHeld: open?.isHeld ?? false,
    close,
    card: { onMouseEnter: keep, onMouseLeave: leave },
    /** Returns the props for the row's button. */
    rowProps: (id: string) => ({
      "aria-haspopup": "dialog" as const,
      "aria-expanded": open?.id === id,
      "data-card-row": id,
      onMouseEnter: () => {
        keep();
        // If there is no room next to the panel, don't open the card on hover, because it would cover the other rows.
        if (!hasRoomBeside()) return;
        setOpen((card) => (card?.isHeld ? card : { id, isHeld: false }));
      },
      onMouseLeave: leave,
      onClick: (event: { detail: number }) => {
        keep();
        // `detail` is 0 if a key caused the click. The card then stays open, as it does if it covers the panel.
        setOpen({ id, isHeld: event.detail === 0 || !hasRoomBeside() });
      },
    }),
  };
}

interface HoverCardProps {
  /** The id that was passed to `rowProps`. */
  rowId: string;
  /** Whether the card takes the focus from its row, and returns it later. */
  isHeld: boolean;
  title: ReactNode;
  subtitle?: ReactNode;
  onClose: () => void;
  onMouseEnter?: () => void;
  onMouseLeave?: () => void;
  footer?: ReactNode;
  children: ReactNode;
}

/** Shows the full content of a row. The card is to the left of the row if there is enough room. */
export function HoverCard(props: HoverCardProps) {
  const { rowId, isHeld, title, subtitle, onClose, footer, children } = props;
  const card = useRef<HTMLDivElement>(null);
  const { top, isBeside } = useCardPosition(rowId, card);
  useLayer({ isOpen: isHeld, element: card, onEscape: onClose });
  useLayoutEffect(() => {
    if (isHeld) card.current?.focus({ preventScroll: true });
  }, [isHeld]);
  return createPortal(
    <div
      ref={card}
      role="dialog"
      aria-label="Preview"
      tabIndex={-1}
      style={{ top, right: isBeside ? "var(--focus-rail-width, 27rem)" : "1rem" }}
      onMouseEnter={props.onMouseEnter}
      onMouseLeave={props.onMouseLeave}
      className={classNames(
        "fixed z-float flex max-h-[80vh] w-104 animate-appear flex-col rounded-card border border-hairline-strong bg-elev text-ink shadow-float outline-none",
        isBeside ? "max-w-[calc(100vw-var(--focus-rail-width,27rem)-2rem)]" : "max-w-[calc(100vw-2rem)]",
      )}
    >
      <header className="flex shrink-0 items-start gap-2 py-2 pr-2 pl-3">
        <div className="min-w-0 flex-1 pt-1">
          <h4 className="truncate font-semibold">{title}</h4>
          {subtitle && <p className="text-label text-muted">{subtitle}</p>}
        </div>
        <IconButton label="Close preview" size="sm" onClick={onClose}>
          <Icon name="close" />
        </IconButton>
      </header>
      <div className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto px-3 pb-3">{children}</div>
      {footer && (
        <footer className="flex shrink-0 flex-wrap items-center gap-2 border-t border-hairline p-2">
          {footer}
        </footer>
      )}
    </div>,
    document.body,
  );
}

/** Returns the position of the card, which stays next to its row while the list changes or the card grows. */
function useCardPosition(
  rowId: string,
  card: RefObject<HTMLElement | null>,
): { top: number; isBeside: boolean } {
  const [top, setTop] = useState(0);
  const [isBeside, setBeside] = useState(hasRoomBeside);
  useLayoutEffect(() => {
    const place = () => {
      const row = document.querySelector(`[data-card-row="${CSS.escape(rowId)}"]`);
      const height = card.current?.offsetHeight ?? 0;
      const rowTop = row?.getBoundingClientRect().top ?? (window.innerHeight - height) / 2;
      setBeside(hasRoomBeside());
      setTop(cardTop(rowTop, height, window.innerHeight));
    };
    place();
    const observer = new ResizeObserver(place);
    if (card.current) observer.observe(card.current);
    const row = document.querySelector(`[data-card-row="${CSS.escape(rowId)}"]`);
    const list = row?.closest("ul");
    if (list) observer.observe(list);
    window.addEventListener("resize", place);
    window.addEventListener("scroll", place, true);
    return () => {
      observer.disconnect();
      window.removeEventListener("resize", place);
      window.removeEventListener("scroll", place, true);
    };
  }, [rowId, card]);
  return { top, isBeside };
}

/** Shows a text exactly as it was written. */
export function WrittenText({ children }: { children: string }) {
  return (
    <pre className="max-h-72 overflow-auto rounded-control border border-hairline bg-surface-1 p-2.5 font-mono text-label whitespace-pre-wrap wrap-anywhere">
      {children}
    </pre>
  );
}
