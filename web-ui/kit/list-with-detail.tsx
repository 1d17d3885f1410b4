import { type ReactNode, useLayoutEffect, useRef } from "react";

interface ListWithDetailProps {
  /** What one of the list's rows has opened; null while the list shows. */
  detail: ReactNode;
  className?: string;
  /** The list. */
  children: ReactNode;
}

/**
 * A list that gives way to a detail. It stays as it was left, with its search and its pages. The detail opens at its top,
 * and closing it leads back to the row that opened it, in sight and with the focus; where that row has gone meanwhile,
 * to the one that took its place.
 */
export function ListWithDetail({ detail, className, children }: ListWithDetailProps) {
  const list = useRef<HTMLDivElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const pressed = useRef<Step[]>([]);
  const wasOpen = useRef(false);
  const isOpen = detail !== null;
  useLayoutEffect(() => {
    if (isOpen) {
      if (!page.current?.contains(document.activeElement)) page.current?.focus({ preventScroll: true });
      page.current?.scrollIntoView({ block: "start" });
    } else if (wasOpen.current) {
      const row = whatStandsThere(pressed.current) ?? list.current;
      // A row that was pressed beside its button gets the focus there.
      const target = row?.matches("button, a, [tabindex]") ? row : row?.querySelector("button, a");
      row?.scrollIntoView({ block: row === list.current ? "start" : "center" });
      if (target instanceof HTMLElement) target.focus({ preventScroll: true });
    }
    wasOpen.current = isOpen;
  }, [isOpen]);
  return (
    <>
      {isOpen && (
        <div ref={page} tabIndex={-1} className="scroll-mt-4 outline-none">
          {detail}
        </div>
      )}
      <div
        ref={list}
        tabIndex={-1}
        hidden={isOpen}
        className="outline-none"
        onClickCapture={({ target, currentTarget }) => {
          const row = target instanceof Element && target.closest("button, a, li, tr");
          if (row) pressed.current = wayTo(row, currentTarget);
        }}
      >
        <div className={className}>{children}</div>
      </div>
    </>
  );
}

/** An element, and which child of the one around it. */
interface Step {
  element: Element;
  index: number;
}

/** From a row outwards, up to what is in the list. */
function wayTo(row: Element, list: Element): Step[] {
  const way: Step[] = [];
  for (let element = row; element !== list && element.parentElement; element = element.parentElement) {
    way.push({ element, index: [...element.parentElement.children].indexOf(element) });
  }
  return way;
}

function whatStandsThere([row, ...around]: readonly Step[]): Element | null {
  if (!row || row.element.isConnected) return row?.element ?? null;
  let { index } = row;
  for (const { element, index: next } of around) {
    const last = element.children.length - 1;
    const found = element.isConnected && element.children[Math.min(index, last)];
    if (found) return found;
    index = next;
  }
  return null;
}
