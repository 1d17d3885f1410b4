import { type ReactNode, useEffect, useRef } from "react";

const MARK = "data-persons-part";

/** What a person has to do for a run. It comes into sight by itself, unless they are busy elsewhere in the dialog. */
export function PersonsPart({ children }: { children: ReactNode }) {
  const part = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const focused = document.activeElement;
    // The button that led here can't be pressed any more.
    if (focused?.matches("body, :disabled, [aria-disabled=true], [role=dialog]")) enter(part.current);
  }, []);
  return (
    <div ref={part} {...{ [MARK]: "" }} className="flex flex-col gap-3">
      {children}
    </div>
  );
}

/** Leads to what the run waits for. */
export function enterPersonsPart(dialog: Element | null): void {
  enter(dialog?.querySelector(`[${MARK}]`));
}

/** The last button is the one that ends the step. */
function enter(part: Element | null | undefined): void {
  if (!part) return;
  part.scrollIntoView({ block: "nearest" });
  const button = [...part.querySelectorAll("button")].at(-1);
  (part.querySelector<HTMLElement>("input, textarea, select") ?? button)?.focus();
}
