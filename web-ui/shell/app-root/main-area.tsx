import { type ReactNode, useEffect } from "react";
import { focusMain, isFocusFree } from "../../kit/focus-free.js";
import { nameWindow } from "../window-title.js";
import type { ScreenNames } from "./screen-names.js";

interface MainAreaProps {
  names: ScreenNames;
  children: ReactNode;
}

/**
 * The name of the last screen. Kept outside of the component, because a change of layout mounts the component again.
 */
let shownName: string | null = null;

/** Marks buttons that open a screen and stay visible afterwards. The focus may move from them to the new screen. */
export const navigationMark = { "data-ways": "" };

const canMoveFocus = () => isFocusFree() || !!document.activeElement?.closest("[data-ways]");

/**
 * Contains every screen. When the user opens another screen, the focus moves there too. Otherwise the next Tab would
 * start at the top of the page, because the pressed button is usually gone.
 */
export function MainArea({ names: { name, title }, children }: MainAreaProps) {
  useEffect(() => nameWindow(title), [title]);
  useEffect(() => {
    const isOther = shownName !== null && shownName !== name;
    shownName = name;
    if (isOther && canMoveFocus()) focusMain();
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

/** Lets users of the keyboard skip everything before the screen. It is the first element that Tab reaches. */
export function SkipLink({ to }: { to: string }) {
  return (
    // biome-ignore lint/a11y/useValidAnchor: the link scrolls to a part of the page without changing the address.
    <a
      href="#main"
      onClick={(event) => {
        // Otherwise "#main" would be added to the address.
        event.preventDefault();
        focusMain();
      }}
      className="sr-only focus:not-sr-only focus:fixed focus:top-2 focus:left-2 focus:z-toast focus:rounded-control focus:border focus:border-hairline-strong focus:bg-elev focus:px-3 focus:py-1.5"
    >
      Skip to {to}
    </a>
  );
}
