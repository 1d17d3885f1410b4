import { type HTMLAttributes, useRef } from "react";
import { classNames } from "../../kit/class-names.js";
import { useKeptFocus } from "../../kit/kept-focus.js";

/**
 * A part of the screen that keeps the focus when its focused control disappears, for example because the user has
 * deleted that row.
 */
export function FocusKeeper({ className, ...rest }: HTMLAttributes<HTMLDivElement>) {
  const part = useRef<HTMLDivElement>(null);
  useKeptFocus(part);
  return <div {...rest} ref={part} tabIndex={-1} className={classNames("outline-none", className)} />;
}
