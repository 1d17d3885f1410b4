import { type ReactNode, useEffect } from "react";
import { focusMain, isFocusFree } from "../../kit/focus-free.js";
import { nameWindow } from "../window-title.js";
import type { ScreenNames } from "./screen-names.js";

interface MainAreaProps {
  names: ScreenNames;
  children: ReactNode;
}

/** Outlives a change of layout. */
let shownName: string | null = null;

/** On the bar's ways to the screens, which stay where they are when somebody takes one. */
export const wayMark = { "data-ways": "" };

const isOnTheWay = () => isFocusFree() || !!document.activeElement?.closest("[data-ways]");

/**
 * The place of every screen. Whoever goes to another one is there with the keyboard as well: what they pressed has gone
 * mostly, and the next Tab would begin at the top of the page.
 */
export function MainArea({ names: { name, title }, children }: MainAreaProps) {
  useEffect(() => nameWindow(title), [title]);
  useEffect(() => {
    const isOther = shownName !== null && shownName !== name;
    shownName = name;
    if (isOther && isOnTheWay()) focusMain();
  }, [name]);
  return (
    <main
      tabIndex={-1}
      aria-label={name}
      className="flex min-h-0 flex-1 flex-col outline-none [@media(max-height:24rem)]:overflow-y-auto"
    >
      {children}
    </main>
  );
}

/** The first stop of the page. */
export function SkipLink({ to }: { to: string }) {
  return (
    // biome-ignore lint/a11y/useValidAnchor: it leads to a place of the page, and leaves the address as it is.
    <a
      href="#main"
      onClick={(event) => {
        // The address is no part of it.
        event.preventDefault();
        focusMain();
      }}
      className="sr-only focus:not-sr-only focus:fixed focus:top-2 focus:left-2 focus:z-toast focus:rounded-control focus:border focus:border-hairline-strong focus:bg-elev focus:px-3 focus:py-1.5"
    >
      Skip to {to}
    </a>
  );
}
