import { type ReactNode, useLayoutEffect, useRef } from "react";

interface ListWithDetailProps {
  /** What a row of the list has opened. Null while the list is visible. */
  detail: ReactNode;
  className?: string;
  /** The list. */
  children: ReactNode;
}

/**
 * A list that is hidden while one of its rows is open as a detail. The list keeps its search and its pages. The detail
 * opens at its top. When it closes, the row that opened it is visible and has the focus or, if that row is gone, the
 * one in its place.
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
      const row = findRowAgain(pressed.current) ?? list.current;
      // If the user pressed the row beside its button, the button gets the focus.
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

/** An element and its index in its parent. */
interface Step {
  element: Element;
  index: number;
}

/** Returns the elements from a row up to the list, the row first. */
function wayTo(row: Element, list: Element): Step[] {
  const way: Step[] = [];
  for (let element = row; element !== list && element.parentElement; element = element.parentElement) {
    way.push({ element, index: [...element.parentElement.children].indexOf(element) });
  }
  return way;
}

function findRowAgain([row, ...around]: readonly Step[]): Element | null {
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
