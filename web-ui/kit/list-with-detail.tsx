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
 * and closing it leads back to the row that opened it, in sight and with the focus.
 */
export function ListWithDetail({ detail, className, children }: ListWithDetailProps) {
  const list = useRef<HTMLDivElement>(null);
  const page = useRef<HTMLDivElement>(null);
  const pressed = useRef<Element | null>(null);
  const wasOpen = useRef(false);
  const isOpen = detail !== null;
  useLayoutEffect(() => {
    if (isOpen) {
      if (!page.current?.contains(document.activeElement)) page.current?.focus({ preventScroll: true });
      page.current?.scrollIntoView({ block: "start" });
    } else if (wasOpen.current) {
      const row = pressed.current?.isConnected ? pressed.current : list.current;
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
        onClickCapture={({ target }) => {
          if (target instanceof Element) pressed.current = target.closest("button, a, li, tr");
        }}
      >
        <div className={className}>{children}</div>
      </div>
    </>
  );
}
